import { t } from "@lingui/core/macro";
import {
  type DecodedText,
  decodeText,
  maxTextBytes,
  readTextBody,
} from "../../../../sync/decode-text.ts";
import { computerOffline, fileNotFound } from "../../../../types/failure-codes.ts";
import { mediaKindFromPath, mediaTypeFromPath } from "../../../../types/file-types.ts";
import type { FileLocation } from "../../../../types/tab-config.ts";
import { isLoopbackHost, parseUrl } from "../../../../url/own-addresses.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { DriveApi } from "../../../ground/api/drive-api.ts";
import { CallError, expectOkResponse, hasCode } from "../../../ground/api/responses.ts";
import { createFileHostTokenMinter, resolveFileHostUrl } from "../../file-host.ts";
import { wordlessFileText } from "./file-errors.ts";
import type { ResolvedLocation } from "./locate-file.ts";

export type TextRead = { contentType?: string } & (DecodedText | { kind: "missing" });

/** The address of the bytes. */
export interface MediaRead {
  url: string;
  contentType?: string;
}

export async function readText(
  runtime: AppRuntime,
  resolved: ResolvedLocation,
  signal?: AbortSignal,
): Promise<TextRead> {
  const { location, mountPath } = resolved;
  try {
    if (location.type === "container" && !mountPath) {
      const response = await fetchFile(runtime, location, signal);
      const contentType = response.headers.get("Content-Type") ?? undefined;
      return { contentType, ...(await readTextBody(response)) };
    }
    const file = await readFromComputer(runtime, resolved);
    if (file.size > maxTextBytes) return { kind: "huge" };
    return decodeText(new Uint8Array(await file.arrayBuffer()));
  } catch (error) {
    if (!hasCode(error, fileNotFound)) throw error;
    // On a disk that is not plugged in, the file may well be there.
    if (mountPath) await runtime.computer.fs?.listDirectory(mountPath, { limit: 1 });
    return { kind: "missing" };
  }
}

/** Films and sound are played from their source, and never held in memory. */
export async function readMedia(
  runtime: AppRuntime,
  resolved: ResolvedLocation,
  signal?: AbortSignal,
): Promise<MediaRead> {
  const { location, mountPath } = resolved;
  const { path } = location;
  const contentType = mediaTypeFromPath(path) ?? "application/octet-stream";
  const isPlayed = mediaKindFromPath(path) !== "image";
  if (location.type === "computer" || mountPath) {
    const localUrl =
      isPlayed && mountPath && runtime.buildLocalMediaUrl(`${mountPath}/${path}`, contentType);
    if (localUrl) return { url: localUrl, contentType };
    const file = await readFromComputer(runtime, resolved);
    // A file of the disk can't be read any more once it has changed there.
    const copy = new Blob([await file.arrayBuffer()], { type: contentType });
    return { url: URL.createObjectURL(copy), contentType };
  }
  if (isPlayed) return { url: await hostedFileUrl(runtime, location), contentType };
  const response = await fetchFile(runtime, location, signal);
  return {
    url: URL.createObjectURL(await response.blob()),
    contentType: response.headers.get("Content-Type") ?? undefined,
  };
}

/** Fails when the file can't be read now. What another computer has sent already is not asked for again. */
export async function findFile(runtime: AppRuntime, resolved: ResolvedLocation): Promise<void> {
  const { location, mountPath } = resolved;
  if (mountPath) await readFromComputer(runtime, resolved);
  else if (location.type === "container") {
    const { body } = await fetchFile(runtime, location);
    await body?.cancel();
  }
}

/** Where frames and players get a file of a container. */
export function hostedFileUrl(
  { api }: AppRuntime,
  place: Extract<FileLocation, { type: "container" }>,
): Promise<string> {
  return reachableUrl(api.baseUrl, place, (address) => api.fetch(address));
}

/** The same for a document that nobody has let out: it reaches nothing but the files around it. */
export function closedFileUrl(
  { api }: AppRuntime,
  place: Extract<FileLocation, { type: "container" }>,
): Promise<string> {
  return reachableUrl(api.baseUrl, place, (address) => api.fetch(`${address}&closed=1`));
}

async function reachableUrl(
  baseUrl: string,
  { spaceId, containerId, path }: Extract<FileLocation, { type: "container" }>,
  fetch: (address: string) => Promise<Response>,
): Promise<string> {
  const url = await resolveFileHostUrl(
    { spaceId, containerId, path },
    createFileHostTokenMinter(fetch),
  );
  // Such a name leads each device to itself.
  const serviceHost = parseUrl(baseUrl)?.hostname;
  if (serviceHost && !isLoopbackHost(serviceHost) && isLoopbackHost(new URL(url).hostname)) {
    throw new CallError("", 403, t`This file only opens on the computer of the service.`);
  }
  return url;
}

async function fetchFile(
  { api }: AppRuntime,
  { spaceId, containerId, path }: Extract<FileLocation, { type: "container" }>,
  signal?: AbortSignal,
): Promise<Response> {
  const response = await new DriveApi(api).driveReadFile(spaceId, containerId, path, signal);
  await expectOkResponse(response, wordlessFileText);
  return response;
}

async function readFromComputer(
  { computer }: AppRuntime,
  { location, mountPath }: ResolvedLocation,
): Promise<Blob> {
  const { path } = location;
  if (location.type === "computer") return computer.readFile(location.computerId, path);
  // Without a daemon the folders of this device are as far away as those of a computer that is off.
  if (!computer.fs) throw new CallError(computerOffline, 503);
  return computer.fs.readFile(`${mountPath}/${path}`);
}
