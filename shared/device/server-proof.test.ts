import { once } from "node:events";
import { mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { createServer, get, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import {
  createSecret,
  findPortOwner,
  proofFor,
  proofPath,
  untilServerEnds,
} from "./server-proof.ts";

function folderWithSecret() {
  const folder = mkdtempSync(join(tmpdir(), "secret-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  createSecret(folder);
  return folder;
}

async function listen(answer: RequestListener) {
  const server = createServer(answer).listen(0, "127.0.0.1");
  await once(server, "listening");
  onTestFinished(() => void server.close());
  return (server.address() as AddressInfo).port;
}

test("tells the servers that read the user's secret from all others", async () => {
  const folder = folderWithSecret();
  const provingWith =
    (dataFolder: string): RequestListener =>
    ({ url = "", socket }, response) =>
      response.end(proofFor(dataFolder, socket, url.slice(proofPath.length)));
  const own = await listen(provingWith(folder));
  const passingOn: RequestListener = ({ url }, response) =>
    get({ port: own, host: "127.0.0.1", path: url }, (answer) => answer.pipe(response));

  const ownerOf = (port: number) => findPortOwner(port, folder);
  expect(await ownerOf(own)).toBe("own");
  expect(await ownerOf(await listen(provingWith(folderWithSecret())))).toBe("stranger");
  expect(await ownerOf(await listen((_request, response) => response.end()))).toBe("stranger");
  expect(await ownerOf(await listen(passingOn))).toBe("stranger");
  expect(await ownerOf(await listen(({ socket }) => socket.destroy()))).toBe("silent");
  expect(await ownerOf(1)).toBe("nobody");
});

test("tells when the own server has ended", async () => {
  const folder = folderWithSecret();
  const server = createServer(({ url = "", socket }, response) =>
    response.end(proofFor(folder, socket, url.slice(proofPath.length))),
  ).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  let hasEnded = false;
  const ended = untilServerEnds(port, folder).then(() => {
    hasEnded = true;
  });
  expect(await findPortOwner(port, folder)).toBe("own");
  expect(hasEnded).toBe(false);
  server.close();
  server.closeAllConnections();
  await ended;
  await untilServerEnds(port, folder);
});

test("the secret stays the same, is its owner's alone, and is made anew where a loss of power has emptied it", () => {
  const folder = folderWithSecret();
  const address = { localAddress: "::1", localPort: 1 };
  const proof = proofFor(folder, address, "challenge");
  createSecret(folder);
  expect(proofFor(folder, address, "challenge")).toBe(proof);
  writeFileSync(join(folder, "secret"), "");
  createSecret(folder);
  expect(proofFor(folder, address, "challenge")).toMatch(/./);
  expect(statSync(join(folder, "secret")).mode & 0o777).toBe(0o600);
});
