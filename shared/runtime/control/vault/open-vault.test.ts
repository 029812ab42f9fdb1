/*
 * Plays one scenario on two devices of one conversation: a vault page on one edits a secret while
 * the other device deletes it. Changes travel between the two by sync, so the steps wait with
 * until for state to arrive. The order matters, since each step relies on the selection, edit or
 * dialog that the one before left behind.
 */
import { expect, onTestFinished, test } from "vitest";
import { until } from "#platform/sync-engine/testing.ts";
import { startConversation } from "../../../../tests/helpers/thread-device.ts";
import { OpenVault } from "./open-vault.ts";

test("a selection is replaced only when its secret is gone, and not during an edit", async () => {
  const { openDevice } = await startConversation();
  const [{ runtime }, other] = [await openDevice(), await openDevice()];
  const openPage = (of: typeof runtime) => {
    const page = new OpenVault(of);
    onTestFinished(() => {
      page.close();
      of.vault.close();
    });
    return page;
  };
  const editor = openPage(other.runtime);
  const create = async (name: string) => {
    const secret = { type: "custom" as const, name, payload: { pin: name } };
    const created = await editor.vault.createSecret(secret);
    return created.ok ? created.value : created.error;
  };
  const [oldest, newest] = [await create("Oldest"), await create("Newest")];
  await until(() => editor.vault.secretsReady && editor.vault.secrets.length === 2);

  // The link is followed before any row is read.
  const page = openPage(runtime);
  page.show({ secretId: oldest });
  expect(page.selectedId).toBe(oldest);
  await until(() => page.shownSecret?.name === "Oldest");

  page.editSecret();
  await until(() => page.isEditing);
  page.select(newest);
  // During an edit, select only parks its callback in afterDiscard, so the selection stays until
  // answerDiscard runs or drops it.
  expect([page.selectedId, page.afterDiscard]).toEqual([oldest, expect.any(Function)]);
  page.answerDiscard(false);
  const [secret] = page.vault.secrets.filter(({ id }) => id === oldest);
  if (secret) page.dialogs.show({ kind: "move-secret", secret });
  await editor.vault.deleteSecret(oldest);
  await until(() => page.dialogs.open === null);
  expect(page.vault.secrets).toHaveLength(1);
  // The edit holds its own record, which keeps the name readable after the row is gone.
  expect([page.isEditing, page.shownSecret?.name]).toEqual([true, "Oldest"]);
  page.leaveEdit();
  page.answerDiscard(true);
  // With the edit gone, shownId falls back to the first listed secret, here the only one left.
  await until(() => page.shownSecret?.name === "Newest");
});
