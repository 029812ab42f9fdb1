/*
 * Tests the settings of the open space against a fake runtime whose space, names and user are
 * observable, so that changing them sets off the store's reactions. Renaming and deleting share
 * one mock, whose promise stays pending until the test calls answer, which leaves time to switch
 * space or user in between.
 */
import { action, observable } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import type { SpaceSummary } from "../../../types/accounts.ts";
import { type FakeStores, testRuntime } from "../../testing.ts";
import { spaceSettingsOf } from "./space-settings.ts";

/** A space's id is its first name. What is asked of a space ends when the test says so. */
function openSettings() {
  const space = observable({
    currentSpaceId: "a",
    names: { a: "a", b: "b" } as Record<string, string>,
    get currentSpace() {
      const id = this.currentSpaceId;
      return { id, name: this.names[id] } as SpaceSummary;
    },
  });
  const session = observable({ user: { id: "anna" } });
  let answer = (_error?: Error) => {};
  const ask = vi.fn(
    (_spaceId: string, _name?: string) =>
      new Promise<void>((resolve, reject) => {
        answer = (error) => (error ? reject(error) : resolve());
      }),
  );
  const toast = { error: vi.fn() };
  Object.assign(space, { renameSpace: ask, deleteSpace: ask });
  const settings = spaceSettingsOf(testRuntime({ space, session, toast } as unknown as FakeStores));
  onTestFinished(() => settings.close());
  return {
    settings,
    toast,
    ask,
    // Wrapped, since each ask replaces the inner function; handing that out directly would give
    // the first one, which does nothing.
    answer: (error?: Error) => answer(error),
    open: action((id: string) => {
      space.currentSpaceId = id;
    }),
    rename: action((id: string, name: string) => {
      space.names[id] = name;
    }),
    signIn: action((id: string) => {
      session.user = { id };
    }),
  };
}

test("keeps a name that is being typed, until the space or its name changes", () => {
  const { settings, open, rename } = openSettings();
  settings.setNameDraft("half a wo");
  // Space b is not open, so the id and name that the draft follows stay the same.
  rename("b", "Beta");
  expect(settings.nameDraft).toBe("half a wo");
  rename("a", "Alpha");
  expect(settings.nameDraft).toBe("Alpha");
  open("b");
  expect([settings.nameDraft, settings.nameDraftChanged]).toEqual(["Beta", false]);
});

test("a name that waits for its space's row holds no other space up", async () => {
  const { settings, open, ask, answer } = openSettings();
  // Trimmed, the first is empty and the second is the present name, so neither asks; the single
  // call expected below proves it.
  for (const name of ["  ", " a "]) {
    settings.setNameDraft(name);
    await settings.saveNameDraft();
  }
  settings.setNameDraft("  Work ");
  const saving = settings.saveNameDraft();
  expect([ask.mock.calls, settings.isRenaming]).toEqual([[["a", "Work"]], true]);
  // The rename of a is still pending, but it counts only while a is the open space.
  open("b");
  expect(settings.isRenaming).toBe(false);
  open("a");
  answer();
  await saving;
  expect(settings.isRenaming).toBe(false);
});

test("tells a failure where it belongs, until another space opens", async () => {
  const { settings, toast, open, signIn, answer } = openSettings();
  const errors = () => [settings.errorOf("rename"), settings.errorOf("delete")];
  const failedDeletion = async (meanwhile = () => {}) => {
    // This runs as far as the mock before it returns, so answer already belongs to this request.
    const deleting = settings.deleteSpace("a");
    meanwhile();
    answer(new TypeError("Failed to fetch"));
    await deleting;
  };
  await failedDeletion();
  expect(errors()).toEqual([undefined, "Failed to delete space"]);
  open("b");
  expect(errors()).toEqual([undefined, undefined]);

  open("a");
  // The failure comes back to another space: no error is kept, but the toast is shown, the second
  // after that of the first deletion.
  await failedDeletion(() => open("b"));
  expect([errors(), toast.error.mock.calls.length]).toEqual([[undefined, undefined], 2]);
  open("a");
  // With another user signed in there is no toast either, so the count stays at 2.
  await failedDeletion(() => signIn("ben"));
  expect([errors(), toast.error.mock.calls.length]).toEqual([[undefined, undefined], 2]);
});
