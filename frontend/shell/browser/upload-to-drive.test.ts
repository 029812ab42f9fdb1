/*
 * Uploads a real temporary file to a small HTTP server on this machine, checks the raw request,
 * then goes through ways in which an upload fails. The steps share the server's status and the
 * list of requests, so their order matters.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";
import type { DriveUpload } from "#shared/types/browser-downloads.ts";
import { uploadToDrive } from "./upload-to-drive.ts";

test("a file goes into the space in a form that tells its length, or the answer says why not", async () => {
  const folder = mkdtempSync(join(tmpdir(), "upload-"));
  const tempPath = join(folder, "notes.txt");
  writeFileSync(tempPath, "Notes");
  let status = 200;
  const requests: string[] = [];
  const service = createServer(async (request, response) => {
    const { url, headers } = request;
    const form = String(await buffer(request));
    // A body sent in chunks has no content-length; the text would then say "undefined" and fail
    // the match for digits below.
    requests.push(
      `${headers.host}${url} ${headers.authorization} ${headers["content-length"]}\n${form}`,
    );
    response.writeHead(status).end("{}");
  });
  // Port 0 has the system choose a free one, which is read from address() below.
  await new Promise<void>((resolve) => service.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    service.close();
    rmSync(folder, { recursive: true });
  });

  const upload: DriveUpload = {
    tempPath,
    filename: "notes.txt",
    spaceId: "home",
    containerId: null,
    path: "a/notes.txt",
    apiUrl: `http://localhost:${(service.address() as AddressInfo).port}/api`,
    authHeaders: { Authorization: "Bearer secret" },
  };
  const send = async (changes: Partial<DriveUpload> = {}) => {
    const answer = await uploadToDrive({ ...upload, ...changes }, (path) => path);
    return answer.ok ? answer : answer.message;
  };
  expect(await send()).toEqual({ ok: true, containerId: null, path: null });
  expect(requests[0]).toMatch(/^127.0.0.1:\d+\/spaces\/home\/drive\/upload Bearer secret \d+\n/);
  expect(requests[0]).not.toContain('name="containerId"');

  status = 413;
  expect(await send({ containerId: "c" })).toBe("Could not save to space (413)");
  expect(requests[1]).toMatch(/name="containerId"\r\n\r\nc\r\n.+name="path"\r\n\r\na\/notes.txt/s);
  expect(await send({ apiUrl: "" })).toBe("Could not save to space: missing API URL");
  const unreachable = await send({ apiUrl: "http://127.0.0.1:1" });
  // The brackets hold the message of the error's cause.
  expect(unreachable).toMatch(/^Could not save to space: fetch failed \(.+\)$/);
  // A missing file also ends in an answer, not in a rejection.
  expect(await send({ tempPath: `${tempPath}2` })).toMatch(/^Could not save to space: /);
});
