/*
 * Sends scripted steps as the text of a turn, waits until that turn has ended, and checks what the
 * tool calls in the reply turn into for the user. The shared helper hands back the calls in the
 * order of their segments with one store for each, so a test finds the call of a step by its
 * position. The tests follow edits of files, results of odd shape with their pictures, and the row
 * of a child thread.
 */
import { expect, test } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation } from "../../../../tests/helpers/thread-device.ts";
import { FileContent } from "../../files/open-file/file-content.ts";
import { isToolCall } from "../thread/records/segments.ts";
import { decideFileEditRenderMode } from "./cards/file-edit-card.ts";
import type { ChildThreadToolCallStore } from "./create-tool-call-store.ts";

async function play(steps: object[]) {
  const { openDevice, workUntil } = await startConversation();
  const device = await openDevice();
  // The thread is passed on once its turn has started; if starting fails, this rejects before
  // anything is waited for.
  const { operations, view } = await device.open().then(async (thread) => {
    await thread.startTurn({ text: `/play ${JSON.stringify(steps)}` });
    return thread;
  });
  // Both must hold, the outcome on the second message and no active turn, or the tests could read
  // calls that are still changing.
  await workUntil(() => view.messages[1]?.turn_outcome && !view.activeTurn);
  const calls = view.messages[1]?.segments.filter(isToolCall) ?? [];
  const stores = calls.map((call) => operations.getOrCreateToolStore(call.id, call));
  return { calls, device, operations, stores, workUntil };
}

/**
 * The extra fields are spread last, beside the tool and its input, so a step can bring its own
 * edit or error.
 */
function write(path: string, content: string, fields?: object) {
  return { tool: "fs", input: { action: "write", path, content, containerId: "main" }, ...fields };
}

test("one changed line counts +1 −1, and a failed write claims no change", async () => {
  // One line goes and one comes, which gives the counts 1 and 1 and two diff lines, shown without
  // their line ends.
  const hunks = [{ removedText: "old\n", insertText: "new\n" }];
  const { calls, device, operations } = await play([
    write("a.md", "new\n", { fileEdit: { id: "e", editType: "fast-apply", hunks } }),
    write("a.md", "newer\n", { error: "Disk full" }),
    { tool: "fs", input: { action: "delete", path: "b.png" }, error: "No such file" },
  ]);
  const [written, failed, notDeleted] = calls.map((call) => operations.getFileEditCardState(call));
  expect(written).toMatchObject({ title: "Wrote", lineStats: { added: 1, removed: 1 } });
  expect(written?.diffLines?.map(({ text }) => text)).toEqual(["old", "new"]);
  expect(written && decideFileEditRenderMode(written).mode).toBe("diff");
  expect(failed).toMatchObject({ isTerminal: true, lineStats: { added: 0, removed: 0 } });
  expect(notDeleted).toMatchObject({ isDelete: true, isBinary: true, pathOpenable: true });

  const { runtime } = device;
  const place = {
    type: "file",
    spaceId: runtime.space.currentSpaceId ?? "",
    containerId: "main",
  } as const;
  // The first still has the text of the write that succeeded. The second was never written and
  // loads as empty, not as an error. The third climbs out of the container and must fail.
  const files = ["a.md", "b.md", "../a.md"].map(
    (filePath) => new FileContent({ ...place, filePath }),
  );
  await Promise.all(files.map((file) => file.load(runtime)));
  expect(files.map(({ loadState, text }) => [loadState, text])).toEqual([
    ["loaded", "new\n"],
    ["loaded", ""],
    ["error", ""],
  ]);
});

test("results of any shape stay readable, and no picture is asked for outside its container", async () => {
  const image = (path: string) => ({
    tool: "ai",
    result: { files: [{ path, fileType: "image", containerId: "main" }] },
  });
  // The picture is written before the step that shows it, so that there is something to load.
  const { device, stores } = await play([
    { tool: "git", result: null },
    { tool: "git", result: '{"broken' },
    {
      tool: "plan",
      input: { action: "set" },
      result: { row: 7, files: "no", items: 1 },
      meta: { files: 1, embedUrl: [], markdown: {} },
    },
    image("../../x.png"),
    write("x.png", "bytes"),
    image("x.png"),
  ]);
  // The gap skips the store of the write, which is the fifth step.
  const [nothing, broken, plan, outside, , inside] = stores;
  expect([nothing?.bodyView, broken?.bodyView]).toEqual([
    { kind: "none" },
    { kind: "result", text: '{"broken' },
  ]);
  expect([plan?.badge.displayTitle, plan?.planMissing, plan?.resultView.files]).toEqual([
    "Plan set",
    true,
    [],
  ]);

  // Emptied so that the count below covers only what the pictures ask for.
  device.requests.length = 0;
  // Three calls may lead to one request: the path outside sends none, and the second call for the
  // same picture adds none.
  for (const store of [outside, inside, inside]) store?.ensureImageUrls();
  await until(() => outside?.imageCardState === "error" && inside?.imageUrl !== undefined);
  expect(device.requests.filter((route) => route.startsWith("GET /spaces/"))).toHaveLength(1);
  expect([outside?.imageSourceUrl, outside?.imageCardPlaceholder?.label]).toEqual([
    undefined,
    "Preview unavailable",
  ]);

  // The first failure leads back to loading, and only the next one shows the error.
  inside?.handleImageError();
  expect(inside?.imageCardState).toBe("loading");
  inside?.handleImageError();
  expect(inside?.imageCardState).toBe("error");
});

test("the row of a child thread runs as long as that does", async () => {
  const { stores, workUntil } = await play([
    { child: "Research", steps: [{ wait: 3000 }, { text: "Found." }] },
  ]);
  const store = stores[0] as ChildThreadToolCallStore;
  // Held from before the first look at the display until after the last.
  store.retain();
  await until(() => store.display.isRunning);
  expect(store.display).toMatchObject({
    subtitle: expect.stringContaining("Research"),
    isClickable: true,
  });
  await workUntil(() => !store.display.isRunning);
  store.release();
});
