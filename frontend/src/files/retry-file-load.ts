import type { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { runtime } from "../runtime.ts";

/** Begins anew, without the text or the address that has failed. */
export function retryFileLoad({ content }: FileTab) {
  content.setLoading();
  void content.load(runtime, { force: true });
}
