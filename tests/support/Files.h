// Files of the tests.
#pragma once

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <string>

// Binary, so that the bytes come as stored. A file that cannot be opened gives an empty string.
inline std::string ReadFile(const std::string &path)
{
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

inline void WriteFile(const std::string &path, const std::string &content)
{
    // Replaces earlier content; the stream closes with the statement, so the file can be read at
    // once.
    std::ofstream(path, std::ios::binary) << content;
}

// A folder of one's own that goes when the test ends.
class TestFolder
{
  public:
    TestFolder()
    {
        // mkdtemp writes the final name over the X's, so it needs a string it may change.
        std::string pattern = (std::filesystem::temp_directory_path() / "quillmarch-XXXXXX").string();
        m_path = mkdtemp(pattern.data());
    }
    TestFolder(const TestFolder &) = delete;
    ~TestFolder()
    {
        // Takes the error instead of an exception, which must not leave a destructor.
        std::error_code ignored;
        std::filesystem::remove_all(m_path, ignored);
    }
    const std::string &Path() const { return m_path; }
    std::string File(const std::string &name) const { return m_path + "/" + name; }

  private:
    std::string m_path;
};
