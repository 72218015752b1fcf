#include "rezaz/controllers/smart_read_ahead/elf_section.h"

#include <elf.h>
#include <unistd.h>

#include <cstring>
#include <string>
#include <vector>

namespace rezaz {
namespace {

// Nothing unless the whole range lies in the file and can be read.
std::optional<std::string> ReadRange(int fd, int64_t file_size, uint64_t offset, uint64_t size) {
  const auto limit = static_cast<uint64_t>(file_size);
  if (offset > limit || size > limit - offset) return std::nullopt;
  std::string bytes(size, '\0');
  const ssize_t length = pread(fd, bytes.data(), size, static_cast<off_t>(offset));
  if (length != static_cast<ssize_t>(size)) return std::nullopt;
  return bytes;
}

std::string_view NameAt(std::string_view names, uint32_t offset) {
  if (offset >= names.size()) return {};
  names.remove_prefix(offset);
  return names.substr(0, names.find('\0'));
}

}  // namespace

StatusOr<std::optional<FileRange>> FindElfSection(int fd, int64_t file_size, std::string_view name) {
  const std::optional<std::string> start = ReadRange(fd, file_size, 0, sizeof(Elf64_Ehdr));
  if (!start) return DataLossError("Failed to read ELF header");
  Elf64_Ehdr header;
  std::memcpy(&header, start->data(), sizeof(header));
  if (!start->starts_with(ELFMAG)) return InvalidArgumentError("Not an ELF file");
  if (header.e_ident[EI_CLASS] != ELFCLASS64) return InvalidArgumentError("Not a 64-bit ELF file");

  const uint64_t table_size = uint64_t{header.e_shentsize} * header.e_shnum;
  if (table_size == 0) return InvalidArgumentError("Section header table size is zero");
  const std::optional<std::string> table = ReadRange(fd, file_size, header.e_shoff, table_size);
  if (!table || header.e_shentsize < sizeof(Elf64_Shdr)) return DataLossError("Failed to read section headers");
  std::vector<Elf64_Shdr> sections(header.e_shnum);
  for (size_t i = 0; i < sections.size(); ++i) {
    std::memcpy(&sections[i], table->data() + i * header.e_shentsize, sizeof(Elf64_Shdr));
  }

  if (header.e_shstrndx == 0 || header.e_shstrndx >= sections.size()) {
    return InvalidArgumentError("Invalid section header string table index");
  }
  const Elf64_Shdr& strings = sections[header.e_shstrndx];
  const std::optional<std::string> names = ReadRange(fd, file_size, strings.sh_offset, strings.sh_size);
  if (!names) return DataLossError("Failed to read section header string table");

  for (const Elf64_Shdr& section : sections) {
    if (NameAt(*names, section.sh_name) != name) continue;
    const auto limit = static_cast<uint64_t>(file_size);
    if (section.sh_offset > limit || section.sh_size > limit - section.sh_offset) {
      return InvalidArgumentError("The section reaches beyond the file");
    }
    return FileRange{static_cast<int64_t>(section.sh_offset), static_cast<int64_t>(section.sh_size)};
  }
  return std::nullopt;
}

}  // namespace rezaz
