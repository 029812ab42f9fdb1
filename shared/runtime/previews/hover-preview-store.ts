import type { AppRuntime } from "../app-runtime.ts";
import { EmptyModule } from "../runtime-module.ts";

/** What the card above a file's chip shows. */
export class HoverPreviewStore extends EmptyModule {
  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  ensure(url: string) {
    void this.runtime.preview.loadPreview(url);
  }

  cardFor(url: string) {
    const { previewType, path = "", html, src } = this.runtime.preview.getPreview(url) ?? {};
    return {
      previewType,
      thumbnailSrc: previewType === "image" ? html : src,
      filename: path.split("/").at(-1) || path,
    };
  }
}
