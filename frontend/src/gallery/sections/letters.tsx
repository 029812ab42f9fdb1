/*
 * Prints the gallery's shared name, the same one that the editable field under Forms sets.
 */
import { observer } from "mobx-react-lite";
import { gallery } from "../gallery-state.ts";
import { type GallerySection, Sample } from "../section.tsx";

const Letters = observer(function Letters() {
  return <Sample name="Letters">{gallery.name}</Sample>;
});

export const section: GallerySection = { title: "Pictures", Content: Letters };
