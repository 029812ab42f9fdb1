import type { GallerySection } from "./section.tsx";

const files = import.meta.glob<{ section: GallerySection }>("./sections/*.tsx", { eager: true });

const wanted = new URLSearchParams(location.search).getAll("section");

/** The samples of every family, in the order of their files' names, or of those that the address names. */
export const gallerySections = Object.values(files)
  .map(({ section }) => section)
  .filter(({ title }) => !wanted.length || wanted.includes(title));
