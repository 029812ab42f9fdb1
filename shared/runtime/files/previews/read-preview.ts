import { readTextBody, readTextStart } from "../../../sync/decode-text.ts";
import { selectDriveItemSpace } from "../../../sync/queries/drive.ts";
import { isTextFilePath, mediaTypeFromPath } from "../../../types/file-types.ts";
import { fsContentPath } from "../../../url/api-path.ts";
import type { DriveFileTarget } from "../../../url/deep-link.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { expectOkResponse } from "../../ground/api/responses.ts";
import {
  fileLoadErrorText,
  isRetryableFileError,
  wordlessFileText,
} from "../open-file/content/file-errors.ts";
import { closedFileUrl } from "../open-file/content/read-file.ts";
import type { FilePreview, FormField } from "./file-previews.ts";

/** Of a file without a preview of its kind, no more than this is read, and only a text. */
const longestText = 1_000_000;
/** Of a table a card shows only the beginning, and it can have gigabytes. */
const tableStartLength = 20_000;

/** Answers what the card of a file shows. */
export function readPreview(
  runtime: AppRuntime,
  file: DriveFileTarget,
): Promise<Partial<FilePreview>> {
  return readFile(runtime, file).catch((failure) => {
    // Some browsers have words of their own for an answer that breaks off.
    const isOutOfReach = failure instanceof TypeError || isRetryableFileError(failure);
    return isOutOfReach ? { reconnecting: true } : { error: fileLoadErrorText(failure) };
  });
}

async function readFile(runtime: AppRuntime, file: DriveFileTarget): Promise<Partial<FilePreview>> {
  const fetchFile = () => fetchContent(runtime, file);
  switch (file.previewType) {
    case "html": {
      const [fields, src] = await Promise.all([
        fetchFile().then(async (response) => formFieldsOf(await response.text())),
        mintPreviewSrc(runtime, file),
      ]);
      return { ...fields, src };
    }
    case "image": {
      const [html, src] = await Promise.all([
        fetchFile().then((response) => dataUrlOf(response, file)),
        file.extension === "svg" ? mintPreviewSrc(runtime, file) : undefined,
      ]);
      return { html, src };
    }
    case "video":
    case "audio":
      return { src: await mintPreviewSrc(runtime, file) };
    case "markdown": {
      const read = await readTextBody(await fetchFile());
      const html = read.kind === "text" ? read.text.replace(/^\uFEFF/, "") : "";
      // Without them the text is still worth showing.
      const hostedAt = html.includes("![")
        ? await mintPreviewSrc(runtime, file).catch(() => undefined)
        : undefined;
      return { html, hostedAt };
    }
    case "data":
      return { html: await readTextStart(await fetchFile(), tableStartLength) };
    case "download": {
      if (!isTextFilePath(file.path)) return {};
      const read = await readTextBody(await fetchFile(), longestText);
      return read.kind === "text" ? { html: read.text } : {};
    }
  }
}

/** Where the frame of a document gets it. */
export async function mintPreviewSrc(
  runtime: AppRuntime,
  { containerId, path }: DriveFileTarget,
): Promise<string> {
  const spaceId = await spaceOfContainer(runtime, containerId);
  return closedFileUrl(runtime, { type: "container", spaceId, containerId, path });
}

async function spaceOfContainer({ db, space }: AppRuntime, containerId: string): Promise<string> {
  const [container] = await db.getAll(...selectDriveItemSpace(containerId));
  return String(container?.space_id ?? space.currentSpaceId ?? "");
}

async function fetchContent(
  runtime: AppRuntime,
  { containerId, path }: DriveFileTarget,
): Promise<Response> {
  const spaceId = await spaceOfContainer(runtime, containerId);
  const response = await runtime.api.fetch(fsContentPath(spaceId, containerId, path));
  await expectOkResponse(response, wordlessFileText);
  return response;
}

async function dataUrlOf(response: Response, { path }: DriveFileTarget): Promise<string> {
  // Browsers tell other pictures by their bytes, and a drawing only by its type.
  const picture = (await response.blob()).slice(0, undefined, mediaTypeFromPath(path));
  // Encoding a photo here would keep the page busy for a tenth of a second.
  const reader = new FileReader();
  return new Promise((resolve, reject) => {
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(picture);
  });
}

function formFieldsOf(html: string): Pick<FilePreview, "hasForm" | "fields"> {
  if (!/<form[\s>]/i.test(html)) return { hasForm: false, fields: [] };
  const tags = [/<input\b[^>]*>/gi, /<textarea\b[^>]*>/gi, /<select\b[^>]*>/gi].flatMap(
    (pattern) => html.match(pattern) ?? [],
  );
  return { hasForm: true, fields: tags.flatMap((tag) => fieldOf(tag) ?? []) };
}

function fieldOf(tag: string): FormField | null {
  const name = /\sname\s*=\s*["']([^"']*)/i.exec(tag)?.[1];
  const type = /\stype\s*=\s*["']([^"']*)/i.exec(tag)?.[1]?.toLowerCase() ?? "text";
  if (!name || ["hidden", "submit", "button"].includes(type)) return null;
  const aiMarkedSecret = tag.includes("data-tovane-secret");
  return { name, type, aiMarkedSecret, isSecret: aiMarkedSecret || type === "password" };
}
