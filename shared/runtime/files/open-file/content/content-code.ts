/** What a `FileContent` does once its file is opened. */

export { findLostFolder, saveCopy } from "../tab/lost-folder.ts";
export { downloadFileContent } from "./download-file.ts";
export { OpenedFile } from "./opened-file.ts";
export { resolveFilePreviewSrc } from "./preview-src.ts";
export { saveFileContent } from "./save-file.ts";
export { whyOutOfReach } from "./why-out-of-reach.ts";
