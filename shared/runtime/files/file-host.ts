import { closedHostOf } from "../../file-host-bridge/closed-hosts.ts";
import { schemeUrl } from "../../url/scheme-url.ts";
import { expectOkResponse } from "../ground/api/responses.ts";
import { wordlessFileText } from "./open-file/content/file-errors.ts";

/** Where frames and players get the files of a container. The token is another one each time. */
export interface FileHost {
  origin: string;
  token: string;
}

export type FileHostTokenMinter = (spaceId: string, containerId: string) => Promise<FileHost>;

export interface HostedFile {
  spaceId: string;
  containerId: string;
  path: string;
}

export function createFileHostTokenMinter(
  fetch: (path: string) => Promise<Response>,
): FileHostTokenMinter {
  return async (spaceId, containerId) => {
    const [space, container] = [spaceId, containerId].map(encodeURIComponent);
    const response = await fetch(`/spaces/${space}/file-host/token?containerId=${container}`);
    await expectOkResponse(response, wordlessFileText);
    const { origin, token } = (await response.json().catch(() => null)) ?? {};
    if (typeof origin === "string" && typeof token === "string") return { origin, token };
    throw new Error("file-host token mint returned a malformed body");
  };
}

/** Where frames get a file of a folder that is on this device. The shell has to know the folder by then. */
export function localMountUrl(containerId: string, path: string, isClosed: boolean): string {
  const host = isClosed ? closedHostOf(containerId) : containerId;
  return `${schemeUrl("tovane-mount", host, encodedPath(path))}?t=${crypto.randomUUID()}`;
}

/** A new address each time, so that a frame loads anew. */
export async function resolveFileHostUrl(
  { spaceId, containerId, path }: HostedFile,
  mint: FileHostTokenMinter,
): Promise<string> {
  const { origin, token } = await mint(spaceId, containerId);
  return `${origin.replace(/\/$/, "")}/${encodedPath(path)}?t=${encodeURIComponent(token)}`;
}

function encodedPath(path: string): string {
  return path.split("/").filter(Boolean).map(encodeURIComponent).join("/");
}
