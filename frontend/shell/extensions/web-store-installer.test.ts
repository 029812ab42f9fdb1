/*
 * Runs the installer against a local server that plays the store, with packages that are built and
 * signed here. What the server sends can be exchanged between calls, and it counts the downloads,
 * so a test can tell a bundle found on the device from one that was fetched again. Each test has a
 * shell and a server of its own, while the signing key is shared.
 */
import { createHash, generateKeyPairSync, type KeyObject } from "node:crypto";
import { existsSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { extensionIdOf, packExtension } from "#platform/service/web-store/pack-extension.ts";
import { testShell } from "../testing.ts";
import { fetchBundle } from "./fetch-bundle.ts";
import { buildCrxDownloadUrl, materializeChromeWebStoreExtension } from "./web-store-installer.ts";

const newKey = () => generateKeyPairSync("rsa", { modulusLength: 2048 }).privateKey;
const key = newKey();
/**
 * The id follows from the key: what `key` signs belongs to this extension, and what another key
 * signs does not.
 */
const extensionId = extensionIdOf(key);
const bytes = (text: string) => Buffer.from(text);

/**
 * Fields of `manifest` win over the defaults. One that is `undefined` takes its default away,
 * since `JSON.stringify` leaves it out; that is how a package without a version is made.
 */
function packed(manifest: object, files: Record<string, Uint8Array> = {}, signer: KeyObject = key) {
  const whole = { manifest_version: 3, version: "1.0", ...manifest };
  return packExtension({ "manifest.json": bytes(JSON.stringify(whole)), ...files }, signer);
}

/** A shell, and a store that sends this package. */
async function storeWith(first: Buffer) {
  const offer = { file: first, asked: 0 };
  const server = createServer((request, response) => {
    // As the real one, it sends on to another address first.
    if (request.url !== "/package") return response.writeHead(302, { Location: "/package" }).end();
    // Counted after the redirect, so one download adds 1 and not 2.
    offer.asked++;
    return response.writeHead(offer.file.length ? 200 : 204).end(offer.file);
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  // Port 0 lets the system choose, and the address is null until the server listens.
  await vi.waitFor(() => expect(server.address()).not.toBeNull());
  const DEV_SERVER_PORT = String((server.address() as AddressInfo).port);
  const { shell } = testShell({ variables: { DEV_SERVER_PORT } });
  const materialize = (wanted: object = {}) =>
    materializeChromeWebStoreExtension(shell, { extensionId, ...wanted }, fetchBundle);
  // Lists folders as well as files at any depth, so that a half-finished install would show too.
  const stored = () => {
    const root = shell.appData.global.extensionBundlesRoot();
    return readdirSync(root, { recursive: true, encoding: "utf8" }).sort();
  };
  return { offer, materialize, stored };
}

test("an extension is fetched, described in its own words, and found again without the store", async () => {
  const icon = (size: number) => new Uint8Array(size);
  const { offer, materialize } = await storeWith(
    packed(
      {
        name: "__MSG_appName__ __MSG_none__",
        version: "8.12.12.44",
        key: "of another",
        icons: { 16: "icons/16.png", 128: "icons/128.SVG", 512: "icons/512.png" },
        permissions: ["storage", "https://a.example/*", "tabs", "storage", "<all_urls>"],
        optional_permissions: ["history", "https://b.example/*"],
        host_permissions: ["https://b.example/*"],
        content_scripts: [{ matches: ["https://c.example/*"], js: ["a.js"] }],
      },
      {
        "_locales/en/messages.json": bytes('{"appname":{"message":"Reader"}}'),
        "icons/16.png": icon(1),
        "icons/128.SVG": icon(50_000),
        "icons/512.png": icon(50_001),
      },
    ),
  );
  const bundle = await materialize();
  // `appName` finds the message `appname`, and a name without a message stays as it is. Addresses
  // move from the permissions to those for hosts, and what is named twice is listed once. The icon
  // is the one of 50,000 bytes, whose zeros read "AAAA" in base64; the larger picture has one byte
  // more and is passed over.
  expect(bundle).toMatchObject({
    extensionId,
    version: "8.12.12.44",
    name: "Reader __MSG_none__",
    iconDataUrl: expect.stringMatching(/^data:image\/svg\+xml;base64,AAAA/),
    permissions: ["storage", "tabs", "history"],
    hostPermissions: [
      "https://a.example/*",
      "<all_urls>",
      "https://b.example/*",
      "https://c.example/*",
    ],
    requiresHostAcknowledgement: true,
  });
  const manifest = JSON.parse(readFileSync(join(bundle.bundleDir, "manifest.json"), "utf8"));
  expect(extensionIdOf(key)).toBe(extensionId);
  // The key in the package, "of another", would decode to a few bytes. A public RSA key of 2048
  // bits takes nearly 300, so the stored manifest has got a real one.
  expect(Buffer.from(manifest.key, "base64").length).toBeGreaterThan(200);

  const { version: expectedVersion, bundleHash: expectedHash } = bundle;
  // Version and hash together name a stored bundle, so the store isn't asked. Once the manifest
  // below is broken, the same call counts the bundle as missing and downloads it again.
  expect(await materialize({ expectedVersion, expectedHash })).toEqual(bundle);
  expect(offer.asked).toBe(1);
  writeFileSync(join(bundle.bundleDir, "manifest.json"), "{");
  expect(await materialize({ expectedVersion, expectedHash })).toEqual(bundle);
  expect(offer.asked).toBe(2);
});

test("its version goes up, and never down", async () => {
  const { offer, materialize } = await storeWith(packed({ version: "1.9" }));
  const expectedHash = "0".repeat(64);
  const ask = (expectedVersion: string) => materialize({ expectedVersion, expectedHash });
  const changed = "Downloaded extension version changed from 2.0 to 1.9";
  await expect(ask("2.0")).rejects.toThrow(changed);
  offer.file = packed({ version: "2.1" });
  expect(await ask("2.0")).toMatchObject({ version: "2.1" });
  offer.file = packed({ version: "1.0.0" });
  // 1.0.0 is no lower than 1.0, so it passes, and the answer has the version as the package writes
  // it.
  expect(await ask("1.0")).toMatchObject({ version: "1.0.0" });
  // "one" is no version: the look-up on the device is skipped, and the download is refused because
  // it can't count as the same or a later one.
  await expect(ask("one")).rejects.toThrow("changed from one");
});

test("one of an older kind is refused by its name, and the store asked for it only once", async () => {
  const old = packed({ manifest_version: 2, name: "Blocker" });
  const { offer, materialize } = await storeWith(old);
  const refused = "Blocker can't run here: it is made for an older kind of browser";
  // The hash of a bundle is the SHA-256 of its whole package. With it the second round finds what
  // the first has stored, refusal included, which is why the refusal is a field of the answer and
  // no error.
  const expectedHash = createHash("sha256").update(old).digest("hex");
  for (const wanted of [{}, { expectedVersion: "1.0", expectedHash }]) {
    expect(await materialize(wanted)).toMatchObject({ refusal: expect.stringContaining(refused) });
  }
  expect(offer.asked).toBe(1);
});

test("what is damaged, of another or climbs out of its folder leaves nothing behind", async () => {
  const { offer, materialize, stored } = await storeWith(bytes("<html>"));
  const mismatch = `Downloaded CRX identity mismatch for ${extensionId}`;
  const whole = packed({});
  // A copy, as a change in `whole` itself would also reach the shortened package below.
  const flipped = Buffer.from(whole);
  // In the archive's last record, which the reader passes over.
  flipped[flipped.length - 1] = 1;
  for (const [file, message] of [
    [Buffer.of(), "has no version of this extension"],
    [bytes("<html>"), "Not a CRX file (magic: <htm)"],
    [whole.subarray(0, 10), "ends in its header"],
    [flipped, mismatch],
    [packed({}, {}, newKey()), mismatch],
    [packed({ version: "../../1" }), "Invalid extension version"],
    [packed({ version: undefined }), "Extension manifest is missing version"],
    [packed({}, { "../out.txt": bytes("Out") }), "Unsafe extension filename: ../out.txt"],
    [packExtension({}, key), "Extension has no manifest.json"],
  ] as const) {
    offer.file = file;
    await expect(materialize()).rejects.toThrow(message);
  }
  // Looked at once after all the cases, so no single one of them may have left a file or folder.
  expect(stored()).toEqual([]);
  expect(existsSync("out.txt")).toBe(false);
  expect(() => buildCrxDownloadUrl("../x", "http://localhost", "156")).toThrow(
    "Invalid Chrome Web Store",
  );
});
