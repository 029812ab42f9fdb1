/*
 * Gathers the partial `FilePreview` of a drive file. The preview type decides the path: video,
 * audio and downloads need nothing from here, other files have their content fetched and turned
 * into text or a data URL, and web pages and SVG pictures also get an address for a frame. Both
 * the content and the address first need the space of the file's container, which the local
 * database gives.
 */
import { t } from "@lingui/core/macro";
import { selectDriveItemSpace } from "../../sync/queries/drive.ts";
import { fsContentPath } from "../../url/api-path.ts";
import type { DriveFileTarget } from "../../url/deep-link.ts";
import { expectOkResponse } from "../api/responses.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { hostedFileUrl } from "../files/content/read-file.ts";
import type { FilePreview, FormField } from "./preview-store.ts";

/** Fetches what the card of a file shows. */
export async function readPreview(
  runtime: AppRuntime,
  file: DriveFileTarget,
): Promise<Partial<FilePreview>> {
  const { previewType, extension } = file;
  // An empty result, without a request or a query.
  if (["video", "audio", "download"].includes(previewType)) return {};
  if (previewType !== "html" && extension !== "svg") return readContent(runtime, file);
  // Both run at once, and a failure of either rejects the whole preview.
  const [content, src] = await Promise.all([
    readContent(runtime, file),
    mintPreviewSrc(runtime, file),
  ]);
  return { ...content, src };
}

/** Where the frame of a document gets it. */
export async function mintPreviewSrc(
  runtime: AppRuntime,
  { containerId, path }: DriveFileTarget,
): Promise<string> {
  const spaceId = await spaceOfContainer(runtime, containerId);
  return hostedFileUrl(runtime, { type: "container", spaceId, containerId, path });
}

/**
 * The space stored for the container wins, then the space in use; with neither the result is an
 * empty string.
 */
async function spaceOfContainer({ db, space }: AppRuntime, containerId: string): Promise<string> {
  const [container] = await db.getAll(...selectDriveItemSpace(containerId));
  return String(container?.space_id ?? space.currentSpaceId ?? "");
}

async function readContent(
  runtime: AppRuntime,
  { containerId, path, previewType, extension }: DriveFileTarget,
): Promise<Partial<FilePreview>> {
  const spaceId = await spaceOfContainer(runtime, containerId);
  const { api } = runtime;
  const response = await api.fetch(fsContentPath(spaceId, containerId, path));
  await expectOkResponse(response, (status) => t`Server error (${status})`);

  if (previewType === "image") {
    // Browsers tell other pictures by their bytes, and this kind only by its type.
    const type = extension === "svg" ? "image/svg+xml" : `image/${extension}`;
    // For a picture `html` holds a data URL, not markup.
    return { html: toDataUrl(new Uint8Array(await response.arrayBuffer()), type) };
  }
  const html = await response.text();
  // The character after the name keeps `<formula>` from counting as a form.
  const hasForm = previewType === "html" && /<form[\s>]/i.test(html);
  return { html, hasForm, fields: hasForm ? formFieldsOf(html) : [] };
}

/**
 * 70,000 bytes go in slices of 32,768, 32,768 and 4,464. They are joined before `btoa`, since a
 * slice length that 3 does not divide would put padding in the middle.
 */
function toDataUrl(bytes: Uint8Array, type: string): string {
  // A call takes only so many arguments.
  const slice = 32_768;
  let binary = "";
  for (let start = 0; start < bytes.length; start += slice) {
    binary += String.fromCharCode(...bytes.subarray(start, start + slice));
  }
  return `data:${type};base64,${btoa(binary)}`;
}

/**
 * Fields come grouped as inputs, text areas and selects, not in page order.
 */
function formFieldsOf(html: string): FormField[] {
  const tags = [/<input\b[^>]*>/gi, /<textarea\b[^>]*>/gi, /<select\b[^>]*>/gi].flatMap(
    (pattern) => html.match(pattern) ?? [],
  );
  return tags.flatMap((tag) => {
    // The leading blank keeps `data-name` from being read as `name`.
    const name = /\sname\s*=\s*["']([^"']*)/i.exec(tag)?.[1];
    const type = /\stype\s*=\s*["']([^"']*)/i.exec(tag)?.[1]?.toLowerCase() ?? "text";
    if (!name || ["hidden", "submit", "button"].includes(type)) return [];
    const aiMarkedSecret = tag.includes("data-tovane-secret");
    // `<input type="password" name="pin">` gives `pin` with `isSecret` true and `aiMarkedSecret`
    // false.
    return { name, type, aiMarkedSecret, isSecret: aiMarkedSecret || type === "password" };
  });
}
