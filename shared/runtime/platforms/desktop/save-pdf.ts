import { t } from "@lingui/core/macro";
import { toError } from "../../../to-error.ts";
import type { ShellBridge } from "../../../types/shell-bridge.ts";
import type { PdfExport } from "../../../types/shell-dialogs.ts";
import type { ToastStore } from "../../ground/toasts/toast-store.ts";

/** The shell asks where to save it; a toast tells how that went. */
export async function savePdf(
  exporter: NonNullable<ShellBridge["export"]>,
  { html, ...document }: PdfExport,
  toast: ToastStore,
): Promise<void> {
  const tellFailure = (reason?: string) =>
    toast.error(reason ? t`Couldn't export PDF: ${reason}` : t`Couldn't export PDF`);
  try {
    const printing = await import("../printing/print-document.ts");
    const page = printing.buildPrintDocument(html, printing.readThemeVariables());
    const { saved, canceled, error } = await exporter.htmlToPdf({ ...document, html: page });
    if (canceled) return;
    if (saved) toast.success(t`PDF saved`);
    else tellFailure(error);
  } catch (error) {
    tellFailure(toError(error).message);
  }
}
