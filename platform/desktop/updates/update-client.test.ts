import { execFileSync, spawn } from "node:child_process";
import { createHash, generateKeyPairSync } from "node:crypto";
import { once } from "node:events";
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { stringify } from "yaml";
import type { UpdateInfo } from "../contract.ts";
import { chosenProgram } from "./chosen-program.ts";
import { manifestName, type Release, signRelease } from "./release.ts";
import { UpdateClient } from "./update-client.ts";

const ours = generateKeyPairSync("ed25519");

/** A program that says its version, and a feed that has others. */
async function installedProgram() {
  const folder = mkdtempSync(join(tmpdir(), "updates-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const root = join(folder, "program");
  const install = (version: string, place = root) => {
    for (const file of ["computer.js", "shell/main.js", "shell/program.js", "dist/index.html"]) {
      mkdirSync(dirname(join(place, file)), { recursive: true });
      writeFileSync(join(place, file), `start("${version}")`);
    }
    writeFileSync(join(place, "say.js"), version);
  };
  install("1.0.0");

  const files = new Map<string, Buffer>();
  const asked: (string | undefined)[] = [];
  let serve = (content: Buffer, _: IncomingMessage, response: ServerResponse) => {
    response.end(content);
  };
  const server = createServer((request, response) => {
    const content = files.get(request.url ?? "");
    if (request.url?.endsWith(".gz")) asked.push(request.headers.range);
    if (content) serve(content, request, response);
    else response.writeHead(404).end();
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await vi.waitFor(() => expect(server.address()).not.toBeNull());

  const release = (version: string, key = ours.privateKey) => {
    const next = join(folder, "next");
    install(version, next);
    const archive = execFileSync("tar", ["-czf", "-", "-C", next, "."]);
    const sha512 = createHash("sha512").update(archive).digest("hex");
    const manifest: Release = {
      version,
      releaseNotes: `## ${version}`,
      releaseDate: "",
      url: `${version}.tar.gz`,
      size: archive.length,
      sha512,
      signature: signRelease({ version, sha512 }, key),
    };
    files.set(`/${manifestName("latest")}`, Buffer.from(stringify(manifest)));
    files.set(`/${version}.tar.gz`, archive);
    return archive;
  };

  /** As after a start. */
  const run = (userData = folder) => {
    const resourcesPath = chosenProgram(root, "1.0.0");
    const version = readFileSync(join(resourcesPath, "say.js"), "utf8");
    const program = {
      version,
      resourcesPath,
      getPath: () => userData,
      quit: vi.fn(),
      relaunch: vi.fn(),
    };
    const { port } = server.address() as AddressInfo;
    const publicKey = String(ours.publicKey.export({ type: "spki", format: "pem" }));
    const feedUrl = `http://127.0.0.1:${port}`;
    const client = new UpdateClient(program, { feedUrl, publicKey, root });
    const events: string[] = [];
    for (const name of ["available", "not-available", "downloaded"] as const) {
      client.on(name, (info?: UpdateInfo) => void events.push(`${name} ${info?.version}`));
    }
    client.on("error", ({ message }) => void events.push(message));
    /** All that comes of one check. */
    const check = async () => {
      events.length = 0;
      await client
        .check()
        .then(
          ({ download }) => download,
          () => {},
        )
        .catch(() => {});
      return [...events];
    };
    return { client, program, check };
  };
  const serveBy = (answer: typeof serve) => {
    serve = answer;
  };
  return { root, files, asked, install, release, run, serveBy };
}

test("loads a newer version once, and runs it from the next start on", async () => {
  const { asked, release, run } = await installedProgram();
  release("1.0.0");
  expect(await run().check()).toEqual(["not-available 1.0.0"]);
  release("1.10.0");
  const { client, program, check } = run();
  const loaded = ["available 1.10.0", "downloaded 1.10.0"];
  expect(await check()).toEqual(loaded);
  expect(await check()).toEqual(loaded);
  expect(asked).toHaveLength(1);
  expect(run().program.version).toBe("1.0.0");
  client.quitAndInstall(false, true);
  expect([program.quit, program.relaunch].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);

  const next = run();
  expect(next.program.version).toBe("1.10.0");
  release("1.9.0");
  expect(await next.check()).toEqual(["not-available 1.9.0"]);
  release("2.0.0");
  await next.check();
  next.client.installOnQuit();
  expect(run().program.version).toBe("2.0.0");
});

test("goes on where the line broke, and drops what is not the release", async () => {
  const { asked, files, release, run, serveBy } = await installedProgram();
  const archive = release("2.0.0");
  const half = Math.floor(archive.length / 2);
  serveBy((content, { url }, response) => {
    if (!url?.endsWith(".gz")) return void response.end(content);
    response.writeHead(200, { "Content-Length": content.length });
    response.write(content.subarray(0, half), () => setTimeout(() => response.destroy(), 50));
  });
  const { check } = run();
  expect(await check()).toEqual(["available 2.0.0", expect.any(String)]);
  serveBy((content, { headers }, response) => {
    const [, start = 0] = /bytes=(\d+)-/.exec(headers.range ?? "") ?? [];
    response.writeHead(start ? 206 : 200).end(content.subarray(Number(start)));
  });
  const damaged = Buffer.from(archive);
  damaged[half + 1] = ~(damaged[half + 1] as number);
  files.set("/2.0.0.tar.gz", damaged);
  expect(await check()).toEqual(["available 2.0.0", "The archive of the update is damaged."]);
  files.set("/2.0.0.tar.gz", archive);
  expect(await check()).toEqual(["available 2.0.0", "downloaded 2.0.0"]);
  expect(asked).toEqual([undefined, `bytes=${half}-`, undefined]);
});

test("a release that was withdrawn is not installed, whether it was loaded or on its way", async () => {
  const { release, run, serveBy } = await installedProgram();
  release("2.0.0");
  const { client, check } = run();
  await check();
  release("1.0.0");
  expect(await check()).toEqual(["not-available 1.0.0"]);
  client.installOnQuit();
  expect(run().program.version).toBe("1.0.0");

  let goOn = () => {};
  const isAsked = new Promise<void>((asked) => {
    serveBy((content, { url }, response) => {
      if (!url?.endsWith(".gz")) return void response.end(content, () => setTimeout(goOn, 50));
      goOn = () => void response.end(content);
      asked();
    });
  });
  release("3.0.0");
  const loading = check();
  await isAsked;
  release("1.0.0");
  await Promise.all([loading, client.check()]);
  client.installOnQuit();
  expect(run().program.version).toBe("1.0.0");
});

test("only the version that runs takes up room, the next, and the one that was installed", async () => {
  const { root, release, run } = await installedProgram();
  const versions = () =>
    readdirSync(root, { recursive: true, encoding: "utf8" })
      .filter((path) => path.endsWith("say.js"))
      .map((path) => readFileSync(join(root, path), "utf8"))
      .sort();
  release("2.0.0");
  const first = run();
  await first.check();
  expect(versions()).toEqual(["1.0.0", "2.0.0"]);
  first.client.installOnQuit();
  release("3.0.0");
  const second = run();
  await second.check();
  expect(versions()).toEqual(["1.0.0", "2.0.0", "3.0.0"]);
  second.client.installOnQuit();
  const third = run();
  expect(third.program.version).toBe("3.0.0");
  await third.check();
  expect(versions()).toEqual(["1.0.0", "3.0.0"]);
});

test("an update leaves alone what lies beside the program, and a version from which something runs", async () => {
  const { root, release, run } = await installedProgram();
  const theirs = ["notes.txt", "shell/notes.txt", "versions/2024/plan.txt"];
  for (const file of theirs) {
    mkdirSync(dirname(join(root, file)), { recursive: true });
    writeFileSync(join(root, file), "Mine");
  }
  release("2.0.0");
  const first = run();
  await first.check();
  first.client.installOnQuit();
  const second = run();
  const old = second.program.resourcesPath;
  const library = join(old, "node_modules/shells/library");
  mkdirSync(dirname(library), { recursive: true });
  copyFileSync("/bin/sleep", library);
  const shell = spawn(library, ["100"]);
  const program = spawn("tail", ["-f", join(old, "shell/program.js")]);
  onTestFinished(() => void [shell, program].map((child) => child.kill()));
  await once(program.stdout, "data");

  release("3.0.0");
  await second.check();
  second.client.installOnQuit();
  const third = run();
  for (const child of [shell, program]) {
    await third.check();
    expect(existsSync(join(old, "say.js"))).toBe(process.platform === "linux");
    child.kill();
    await once(child, "exit");
  }
  await third.check();
  expect(existsSync(old)).toBe(false);
  for (const file of theirs) expect(readFileSync(join(root, file), "utf8")).toBe("Mine");
});

test("two programs of one installation load the same version at the same time", async () => {
  const { root, release, run } = await installedProgram();
  release("2.0.0");
  const programs = ["a", "b"].map((name) => run(join(root, "..", name)));
  const loaded = ["available 2.0.0", "downloaded 2.0.0"];
  expect(await Promise.all(programs.map(({ check }) => check()))).toEqual([loaded, loaded]);
  expect(readdirSync(join(root, "versions"))).toHaveLength(1);
});

test("what another program of this installation has removed does not start next", async () => {
  const { release, run } = await installedProgram();
  release("2.0.0");
  const first = run();
  await first.check();
  first.client.installOnQuit();
  release("3.0.0");
  const second = run();
  await second.check();
  release("4.0.0");
  await run().check();
  second.client.installOnQuit();
  expect(run().program.version).toBe("2.0.0");
});

test("a version that is to start next stays until a newer one has taken its place", async () => {
  const { root, release, run } = await installedProgram();
  release("2.0.0");
  const { client, check } = run();
  await check();
  client.quitAndInstall(false, true);
  release("3.0.0");
  await check();
  expect(run().program.version).toBe("2.0.0");
  client.installOnQuit();
  release("4.0.0");
  await run().check();
  expect(run().program.version).toBe("3.0.0");
  expect(readdirSync(join(root, "versions"))).toHaveLength(3);
});

test("takes nothing that others have signed, and no manifest that leads out of the folder", async () => {
  const { asked, files, release, run } = await installedProgram();
  release("2.0.0", generateKeyPairSync("ed25519").privateKey);
  const { check } = run();
  expect(await check()).toEqual(["The code signature of version 2.0.0 is not valid."]);
  release("../2.0.0");
  expect(await check()).toEqual(["The update feed does not name a release."]);
  files.clear();
  expect(await check()).toEqual([expect.stringMatching("answered 404")]);
  expect(asked).toEqual([]);
});

test("a version that can't be installed is an error, and the program goes on", async () => {
  const { root, release, run } = await installedProgram();
  release("2.0.0");
  const { client, program, check } = run();
  const errors: string[] = [];
  client.on("error", ({ message }) => void errors.push(message));
  client.quitAndInstall(false, true);
  await check();
  rmSync(join(root, "versions"), { recursive: true });
  client.quitAndInstall(false, true);
  expect(errors).toEqual([expect.stringMatching("ENOENT")]);
  expect(program.quit).not.toHaveBeenCalled();
  writeFileSync(join(root, "versions"), "");
  expect(await check()).toEqual(["available 2.0.0", expect.stringMatching(/ENOTDIR|EEXIST/)]);
  expect(run().program.version).toBe("1.0.0");
});
