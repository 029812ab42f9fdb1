import type { GallerySection } from "./section.tsx";

const files = import.meta.glob<{ section: GallerySection }>("./sections/*.tsx", { eager: true });

/** The samples of every family, in the order of their files' names. */
export const gallerySections = Object.values(files).map(({ section }) => section);
