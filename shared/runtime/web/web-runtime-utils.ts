import { writeToClipboard } from "../page/clipboard.ts";
import { RuntimeUtils } from "../runtime-utils.ts";

export class WebRuntimeUtils extends RuntimeUtils {
  override writeToClipboard(text: string): Promise<void> {
    return writeToClipboard(text);
  }

  override openUrl(url: string) {
    const address = url.startsWith("http") ? url : `https://${url}`;
    window.open(address, "_blank", "noopener,noreferrer");
  }
}
