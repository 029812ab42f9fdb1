import {
  chmodSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Methods } from "#platform/computer/calls.ts";
import { nameTakenText } from "#shared/types/failure-codes.ts";
import { openTestDisk, registerDevice } from "../computers/testing.ts";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

let service: TestService;
let anna: TestUser;
let folder: string;

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "transfers-"));
  service = await startTestService();
  anna = await signIn(service.url, "anna");
});
afterEach(async () => {
  await service.close();
  rmSync(folder, { recursive: true });
});

/** Two of its folders are connected to the space: "<name>" and "<name>-2". */
async function openDevice(name: string, ownMethods?: (methods: Methods) => Methods) {
  const disk = join(folder, name);
  const { id, machineToken } = await registerDevice(service.url, anna, { deviceId: name });
  for (const mounted of [name, `${name}-2`]) {
    mkdirSync(join(disk, mounted), { recursive: true });
    const row = { space_id: anna.spaceId, type: "mount", name: mounted, path: mounted };
    const mount_path = join(disk, mounted);
    service.writeRow("drive_items", mounted, { ...row, computer_id: id, mount_path });
  }
  const connect = () =>
    openTestDisk(service.url, { computerId: id, token: machineToken }, disk, ownMethods);
  return { disk, connect, line: await connect() };
}

function carry(operation: "move" | "copy", from: string, to: string, path: string) {
  const paths = { sourcePath: path, targetPath: path };
  const body = { sourceContainerId: from, targetContainerId: to, ...paths };
  const route = `POST /spaces/${anna.spaceId}/drive/ops/${operation}`;
  return ask(service.url, route, body, anna.token);
}

function write(containerId: string, path: string, content: string) {
  const route = `POST /spaces/${anna.spaceId}/containers/${containerId}/write`;
  return ask(service.url, route, { path, content }, anna.token);
}

async function namesIn(containerId: string): Promise<string[]> {
  const route = `GET /spaces/${anna.spaceId}/fs?containerId=${containerId}`;
  const { entries } = (await ask(service.url, route, null, anna.token)).body;
  return entries.map(({ name }: { name: string }) => name);
}

function makeTree(place: string) {
  mkdirSync(join(place, "Größe 1/.leer"), { recursive: true });
  writeFileSync(join(place, ".env"), "A=1\n");
  writeFileSync(join(place, "Größe 1/run me.sh"), "#!/bin/sh\n");
  chmodSync(join(place, "Größe 1/run me.sh"), 0o755);
  // More than a piece of a file, and more than one folder is read at once.
  writeFileSync(join(place, "large"), Buffer.alloc(700_000, "0123456789"));
  for (let number = 0; number < 50; number++) writeFileSync(join(place, `${number}`), `${number}`);
  symlinkSync("../.env", join(place, "Größe 1/link"));
  symlinkSync("/etc", join(place, "outside"));
  utimesSync(join(place, "large"), 1, 1_000_000_000);
  utimesSync(join(place, "Größe 1"), 1, 1_100_000_000);
}

function treeAt(place: string): unknown {
  const stats = lstatSync(place);
  if (stats.isSymbolicLink()) return readlinkSync(place);
  const facts = [stats.mode & 0o777, Math.round(stats.mtimeMs)];
  if (!stats.isDirectory()) return [...facts, readFileSync(place, "latin1")];
  return [...facts, readdirSync(place).map((name) => [name, treeAt(join(place, name))])];
}

test.each(["copy", "move"] as const)(
  "a %s takes folders as they are, wherever they lie",
  async (operation) => {
    const { disk: laptop } = await openDevice("laptop");
    const { disk: tower } = await openDevice("tower");
    const placeOf: Record<string, string> = {
      laptop: join(laptop, "laptop/work"),
      "laptop-2": join(laptop, "laptop-2/work"),
      tower: join(tower, "tower/work"),
      "tower-2": join(tower, "tower-2/work"),
    };
    makeTree(join(laptop, "laptop/work"));
    const tree = treeAt(join(laptop, "laptop/work"));
    let from = "laptop";
    for (const to of ["laptop-2", "tower", "main", "tower-2"]) {
      const step = `${from} to ${to}`;
      expect([step, (await carry(operation, from, to, "work")).status]).toEqual([step, 200]);
      if (placeOf[to]) expect([step, treeAt(placeOf[to])]).toEqual([step, tree]);
      const isThere = (await namesIn(from)).includes("work");
      expect([step, isThere]).toEqual([step, operation === "copy"]);
      from = to;
    }
    mkdirSync(join(laptop, "laptop/work"), { recursive: true });
    for (const to of ["laptop", "main"]) {
      if (to === "main") await carry("copy", "tower-2", "main", "work");
      const { status, body } = await carry(operation, "tower-2", to, "work");
      expect([status, body.error]).toEqual([409, nameTakenText]);
    }
    expect(treeAt(join(tower, "tower-2/work"))).toEqual(tree);
    await vi.waitFor(() => expect(service.select("SELECT id FROM device_trash")).toEqual([]));
  },
);

test("what changes while it moves stays, and nothing is at the other end", async () => {
  let place = "";
  const { disk } = await openDevice("laptop", (methods) => ({
    "fs.keep": async (params, context) => {
      if (place) {
        writeFileSync(join(place, "new"), "just written");
        // Who has it open is at the other end by then.
        await write("main", "work/1", "typed there");
      }
      return methods["fs.keep"]?.(params, context);
    },
    "fs.place": async (params, context) => {
      const route = `POST /spaces/${anna.spaceId}/containers/main/write`;
      await ask(service.url, route, { path: "work/new", content: "later" }, anna.token);
      return methods["fs.place"]?.(params, context);
    },
  }));
  const changed = [409, "It has changed while it was copied."];
  place = join(disk, "laptop/work");
  makeTree(place);
  const out = await carry("move", "laptop", "main", "work");
  expect([out.status, out.body.error]).toEqual(changed);
  expect(readFileSync(join(place, "new"), "utf8")).toBe("just written");
  expect(await namesIn("main")).toEqual([]);
  const restored = { containerId: "main", path: "work" };
  await ask(service.url, `POST /spaces/${anna.spaceId}/fs/restore`, restored, anna.token);
  const file = `${service.url}/spaces/${anna.spaceId}/fs/main/work/1`;
  const found = await fetch(file, { headers: { Authorization: `Bearer ${anna.token}` } });
  expect(await found.text()).toBe("typed there");

  place = "";
  const back = await carry("move", "main", "laptop-2", "work");
  expect([back.status, back.body.error]).toEqual(changed);
  expect([await namesIn("main"), await namesIn("laptop-2")]).toEqual([["work"], []]);
  // Nobody has written into that copy.
  await vi.waitFor(() => expect(readdirSync(join(disk, "state/trash"))).toEqual([]));
});

test("a file that comes back from a device under another name is found by its old one", async () => {
  await openDevice("laptop");
  await write("main", "a.txt", "a");
  await carry("move", "main", "laptop", "a.txt");
  const back = { sourceContainerId: "laptop", sourcePath: "a.txt" };
  const body = { ...back, targetContainerId: "main", targetPath: "b.txt" };
  await ask(service.url, `POST /spaces/${anna.spaceId}/drive/ops/move`, body, anna.token);
  const route = `GET /spaces/${anna.spaceId}/fs/moved?containerId=main&path=a.txt`;
  const { place } = (await ask(service.url, route, null, anna.token)).body;
  expect(place).toMatchObject({ path: "b.txt" });
});

test("what was copied stays while nobody can tell whether its source is still there", async () => {
  const { disk } = await openDevice("laptop", (methods) => ({
    "fs.keep": (...call) => {
      // As when its disk is pulled out.
      renameSync(join(disk, "laptop"), join(disk, "away"));
      return methods["fs.keep"]?.(...call);
    },
  }));
  makeTree(join(disk, "laptop/work"));
  const { status, body } = await carry("move", "laptop", "main", "work");
  expect([status, body.error]).toEqual([
    503,
    "It was copied, but the original could not be removed.",
  ]);
  expect(await namesIn("main")).toEqual(["work"]);
});

test("a device that is lost in the middle of a move leaves both ends as they were", async () => {
  let isLost = false;
  const tower = await openDevice("tower");
  const laptop = await openDevice("laptop", (methods) => ({
    "fs.unpack": async (params, context) => {
      const answer = await methods["fs.unpack"]?.(params, context);
      if (isLost) laptop.line.socket.terminate();
      return answer;
    },
  }));
  makeTree(join(tower.disk, "tower/work"));
  const tree = treeAt(join(tower.disk, "tower/work"));
  isLost = true;
  expect((await carry("move", "tower", "laptop", "work")).status).toBe(503);
  expect(treeAt(join(tower.disk, "tower/work"))).toEqual(tree);
  expect(readdirSync(join(laptop.disk, "laptop"))).toEqual([]);
  expect(readdirSync(join(laptop.disk, "state/trash"))).toHaveLength(1);
  isLost = false;
  await laptop.connect();
  await vi.waitFor(() => expect(readdirSync(join(laptop.disk, "state/trash"))).toEqual([]));
  expect((await carry("move", "tower", "laptop", "work")).status).toBe(200);
  expect(treeAt(join(laptop.disk, "laptop/work"))).toEqual(tree);
});
