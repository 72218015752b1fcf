"""The long tables of the tuning, as formulas. A tuning text calls one with `$name(arguments)`."""

import math

GRID = (33, 25)  # of lens-shading tables
TINT_GRID = (17, 13)
ARRAY = (3280, 2464)  # the sensors' pixels; only the ratio counts
GAMMA_POINTS = 65
CHROMA_SIDE = 17


def repeat(value, count):
    return [value] * count


def ramp(count, steps):
    """`count` values from 0, a `steps`-th apart."""
    return [i / steps for i in range(count)]


def _radii_squared(columns, rows):
    """Of each node, row by row: 0 in the centre and 1 in the corners."""
    diagonal = math.hypot(*ARRAY)
    xs = [(2 * i / (columns - 1) - 1) * ARRAY[0] / diagonal for i in range(columns)]
    ys = [(2 * i / (rows - 1) - 1) * ARRAY[1] / diagonal for i in range(rows)]
    return [x * x + y * y for y in ys for x in xs]


def shading_gains(steepness):
    return [1 + steepness * r2 for r2 in _radii_squared(*GRID)]


def flat_field(centre, steepness):
    """The brightness that those gains make even."""
    return [centre / gain for gain in shading_gains(steepness)]


def tint_profile(corner):
    return [corner * r2 for r2 in _radii_squared(*TINT_GRID)]


def gamma_inputs():
    """Closer together in the dark, where the curves bend most."""
    return [x * x for x in ramp(GAMMA_POINTS, GAMMA_POINTS - 1)]


def srgb_curve():
    return [12.92 * x if x <= 0.0031308 else 1.055 * x ** (1 / 2.4) - 0.055 for x in gamma_inputs()]


def hlg_curve():
    """Shows what the sRGB curve shows, but with highlights of up to 2.5 times SDR white, which has 203 of HLG's 1000
    nits; a steeper curve would show the sensor's noise. The software HLG-to-SDR controller undoes their stretch."""
    knee, brightest = 0.7, 2.5

    def encode(light):
        light += (brightest - 1) * (max(light - knee, 0) / (1 - knee)) ** 2
        scene = (light * 203 / 1000) ** (1 / 1.2)
        if scene <= 1 / 12:
            return math.sqrt(3 * scene)
        return min(0.17883277 * math.log(12 * scene - 0.28466892) + 0.55991073, 1)

    return [encode(x) for x in gamma_inputs()]


def noise_deviations(gain):
    """Of the simulated sensors at that gain, for the eight levels of the noise curves."""
    levels = [x / 4 for x in (0, 64, 128, 256, 640, 1024, 2048, 4095)]
    return [math.sqrt(0.05 * gain * x + 0.1 * gain * gain + 1) / 1023 for x in levels]


def chroma_table(red, green, blue):
    """This mix of each node's colour."""
    axis = ramp(CHROMA_SIDE, CHROMA_SIDE - 1)
    return [min(red * r + green * g + blue * b, 0.499999) for r in axis for g in axis for b in axis]


def _usecases(sensor, modes, uses):
    return [f"{{camera_sensor: {sensor} sensor_mode: {mode} camera_usecase: {use}}}" for mode in modes for use in uses]


# Of the sizes that only photos and previews have, and the recordings without a mode of their own.
FREE_SIZE_MODES = ("FULL_4_3_FULL_15_30FPS", "BINNING2X2_4_3_FULL_15_30FPS",
                   "FULL_16_9_FULL_15FPS", "FULL_16_9_FULL_30FPS", "FULL_16_9_FULL_15_30FPS", "FULL_16_9_FULL_30_60FPS",
                   "BINNING2X2_16_9_FULL_15FPS", "BINNING2X2_16_9_FULL_30FPS", "BINNING2X2_16_9_FULL_15_30FPS")


def still_usecases(sensor):
    """What a sensor's own file serves beside itself."""
    return (_usecases(sensor, FREE_SIZE_MODES, ("SNAPSHOT", "VERDALE", "VIEWFINDER"))
            + _usecases(sensor, FREE_SIZE_MODES[:1], ("VIEWFINDER_DISPLAY_P3",)))


def video_usecases(sensor):
    """What its file for recordings serves beside those of 1080p."""
    return _usecases(sensor, (*FREE_SIZE_MODES, "BINNING2X2_16_9_720P_30FPS"), ("VIDEO_RECORDING",))
