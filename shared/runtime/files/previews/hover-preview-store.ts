import type { AppRuntime } from "../../app-runtime.ts";
import { EmptyModule } from "../../ground/stores/runtime-module.ts";

/** What the card above a file's chip shows. */
export class HoverPreviewStore extends EmptyModule {
  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  cardFor(url: string) {
    const preview = this.runtime.preview.files?.getPreview(url);
    const { previewType, path = "", html, src } = preview ?? {};
    return {
      previewType,
      thumbnailSrc: previewType === "image" ? html : src,
      filename: path.split("/").at(-1) || path,
    };
  }
}
