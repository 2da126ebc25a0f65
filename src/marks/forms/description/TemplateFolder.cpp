/*
 * Loads a folder of templates into one table. The folder is listed first, which gives records with
 * names only; then each file is parsed, its points and areas go to the end of lists that all
 * templates share, and its record notes which stretch of them is its own. A path that ends like a
 * range file is accepted without being opened.
 */
#include "base/MemoryWatch.h"
#include "marks/forms/Common.h"
#include "marks/forms/description/Description.h"
#include "platform/Paths.h"
#include "platform/Text.h"

namespace omr
{
namespace
{
constexpr std::string_view EXTENSION = ".json";

bool HasExtensionInAnyCase(std::string_view name)
{
    // The length is checked first, as the subtraction would wrap round for a shorter name.
    return name.size() >= EXTENSION.size() &&
           platform::CompareNoCase(name.substr(name.size() - EXTENSION.size()), EXTENSION) == 0;
}

// Records that have a name and nothing else yet.
int ListTemplates(const char *szFolder, List<OMRJsonInfo> &files)
{
    const std::vector<std::string> names = platform::ListFolder(szFolder);
    if (std::ranges::none_of(names, HasExtensionInAnyCase)) {
        QM_LOG(TIMED, "Failed to open directory.\n");
        return ERR_ENGINE;
    }
    bool bMemory = true;
    for (const std::string &name : names) {
        OMRJsonInfo file = {};
        // One byte less than the room, so that the zero from the initialisation still ends a
        // longer name, which is cut.
        name.copy(file.szName, sizeof file.szName - 1);
        bMemory = bMemory && (!OMRIsJsonFile(name) || files.Add(file));
    }
    // A folder with nothing but "A.JSON" passes the check above, yet leaves the list empty and
    // ends below.
    if (bMemory && !files.IsEmpty())
        return 0;
    QM_LOG(TIMED, "Json Info allocate failed.\n");
    return ERR_LOWMEMORY;
}

bool AddTemplate(const char *szPath, OMRJsonInfo info, OMRTemplateTable &table)
{
    Description description;
    if (OMRParseTemplateJson(szPath, description) != 0)
        return false;
    // Replaces only the numbers from the file; the name in the record stays.
    static_cast<FormValues &>(info) = description;
    // Must be read before the lists grow: after a template of 10 points, the next one begins at
    // 10.
    info.nFirstPoint = table.points.Count();
    info.nPoints = description.points.Count();
    info.nFirstArea = table.areas.Count();
    info.nAreas = description.areas.Count();
    // The record comes last, so a template whose lists did not fit is never listed.
    return table.points.Append(description.points) && table.areas.Append(description.areas) &&
           table.templates.Add(info);
}

// A file that cannot be read is passed over, but not for lack of memory: another template might win in its place.
int OMRReadJsonFiles(const char *szFolder, OMRTemplateTable &table)
{
    QM_LOG(TIMED, "OMR Read Json File.\n");
    List<OMRJsonInfo> files;
    if (const int nResult = ListTemplates(szFolder, files))
        return nResult;
    // Set up before the loop, because AddTemplate returns the same false for an unreadable file
    // and for lack of memory.
    const MemoryWatch memory;
    for (const OMRJsonInfo &file : files) {
        const std::string path = platform::JoinPath(szFolder, file.szName);
        const bool bLoaded = AddTemplate(path.c_str(), file, table);
        QM_LOG(TIMED, "OMR load json file %s %s.\n", path.c_str(), bLoaded ? "success" : "failed");
    }
    return memory.RanOut() ? ERR_LOWMEMORY : 0;
}

int OMRLoadJsonInitialize(const char *szFolder, OMRTemplateTable &table)
{
    QM_LOG(LOG_API, "OMR Json file load in\n");
    const int nResult = OMRReadJsonFiles(szFolder, table);
    QM_LOG(LOG_API, "OMR Json file load end %d\n", nResult);
    return nResult;
}
} // namespace

bool OMRIsJsonFile(std::string_view path)
{
    return path.size() > EXTENSION.size() && path.ends_with(EXTENSION);
}

// The caller's path is the only memory here that can fault, and it is read through before any string is made.
int OMRCheckAndLoadJson(const char *szPath, OMRTemplateTable &table)
{
    // The name alone decides, before the folder check, and the table stays as it was.
    if (OMRIsJsonFile(szPath)) {
        QM_LOG(TIMED, "Check is json file. ret is %d\n", 0);
        return 0;
    }
    if (!platform::IsFolder(szPath)) {
        QM_LOG(TIMED, "Check path fail. ret is %d\n", 0);
        return ERR_ENGINE;
    }
    QM_LOG(TIMED, "Check is folder. ret is %d\n", 0);
    return OMRLoadJsonInitialize(szPath, table);
}
} // namespace omr
