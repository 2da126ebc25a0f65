// From the marks to the documents: outlines, the candidates among them, and what is left after their fits.
#pragma once

#include "multicrop/images/Images.h"

namespace multicrop
{
constexpr std::uint8_t NO_LABEL = 255;

// What may be a document, or a piece of one, before its fit. In the label image.
struct Blob {
    int area_color = 0; // the label of its outline
    Box box = {};
};

using Blobs = List<Blob>;

// What the search for documents looks at.
struct Scene {
    const MultiCropRequest &request;
    const AnalysisImages &images; // with a backing, and with its marks closed
    Page label_image;             // of the size of the marks: the outline of each blob in a label of its own
};

// The documents are in pixels of the gray image; there may be none. False when there is no memory.
bool MCDBoundaryFollowingAlgorithm(const Scene &scene, Documents &documents);

// Its stages

// Labels the outlines of more than so many steps. Both images are packed. Marks change their value, but none becomes
// backing. When the labels run out the search ends; but where all is one document, the last label and its box take in
// all further outlines. False when there is no memory.
bool FollowOutlines(const Page &marks, const Page &labels, int nShortest, bool bOneDocument, Blobs &blobs);
int ContourListSize(const ConstPage &marks);

void RemoveEnclosed(const Scene &scene, Blobs &candidates); // those within the outline of another
void FilterCandidates(const Scene &scene, Blobs &candidates);

void RemoveCovered(Documents &documents, Resolution resolution); // those whose range lies within that of another
void MergePieces(Documents &documents, Resolution resolution, double dGapMm); // the widest within a document

template <class T, class Test> void RemoveWhere(List<T> &list, Test test)
{
    list.Shorten(int(std::remove_if(list.begin(), list.end(), test) - list.begin()));
}

// Of several the first.
inline ExactPoint *NearestToOrigin(std::array<ExactPoint, 4> &corners)
{
    return std::ranges::min_element(corners, {}, [](ExactPoint corner) { return Whole(corner.x + corner.y); });
}
} // namespace multicrop
