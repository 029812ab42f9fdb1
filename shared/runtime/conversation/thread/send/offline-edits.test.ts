/*
 * Edits the first message of a two-turn thread twice while the device's requests throw, then lets
 * them through and checks what the local database keeps.
 */
import { expect, test } from "vitest";
import { startConversation, textsOf } from "../../../../../tests/helpers/thread-device.ts";

test("an edit that is edited again without a network replaces all that the first one did", async () => {
  const { openDevice, remote, workUntil } = await startConversation();
  for (const text of ["one", "two"]) await remote.finish(remote.post(`${text} [mock:text-only,9]`));
  const device = await openDevice();
  const thread = await device.open();
  await workUntil(() => textsOf(thread).length === 4);
  device.intercept.mockImplementation(() => {
    throw new TypeError("Failed to fetch");
  });
  for (const text of ["three", "four"]) {
    // Read anew in each pass, since the second edit targets the message that the first has just
    // put in place.
    const id = `${thread.view.visibleMessages[0]?.id}`;
    thread.composer.startEditMessage(id, `${text} [mock:text-only,9]`);
    await thread.composer.submitEditAndSend(id);
  }
  device.intercept.mockReset();
  thread.stream.session.notifyOnline();
  const rows = async () => {
    const stored = await device.runtime.db.getAll("SELECT turn_order, turn_outcome FROM messages");
    return stored.map((row) => [row.turn_order, row.turn_outcome]);
  };
  await workUntil(() => remote.replies.length === 1);
  // Of two turns one is left: "four" has taken over turn 1, and its reply carries the outcome.
  await expect.poll(rows).toEqual([
    [1, null],
    [1, expect.any(String)],
  ]);
  expect(textsOf(thread)[0]).toMatch(/^four/);
});
