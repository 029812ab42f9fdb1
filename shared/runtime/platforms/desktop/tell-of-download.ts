import { t } from "@lingui/core/macro";
import type { DownloadReport } from "../../../types/windows.ts";
import type { ToastStore } from "../../ground/toasts/toast-store.ts";

export function tellOfDownload({ fileName, state }: DownloadReport, toast: ToastStore) {
  if (state === "running") toast.info(t`Downloading ${fileName}…`);
  else if (state === "saved") toast.success(t`Saved ${fileName}`);
  else toast.error(t`Couldn't download ${fileName}`);
}
