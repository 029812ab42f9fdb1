import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { FilePreviews } from "./file-previews.ts";

/** Holds the files that messages show. All about them comes with the first message (`previewsOf`). */
export class PreviewStore implements RuntimeModule {
  files: FilePreviews | null = null;

  init() {}

  close() {
    this.files?.close();
    this.files = null;
  }
}
