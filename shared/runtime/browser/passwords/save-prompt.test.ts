/*
 * Checks that the candidate of a prompt decides between saving and updating, and that no prompt
 * gives no props.
 */
import { expect, test } from "vitest";
import { autofillOverlayProps, type PasswordSavePrompt } from "./save-prompt.ts";

test("a login that the vault has is changed, and any other one is new", () => {
  const prompt: PasswordSavePrompt = {
    type: "save",
    id: "a",
    tabId: "t",
    origin: "https://trains.test",
    title: "Save password for trains.test?",
    identifier: "ada@example.com",
    candidateId: null,
    candidateName: null,
    saveTargets: [{ id: null, label: "Save as new login" }],
    sharedWith: null,
    saving: false,
    error: null,
  };
  expect(autofillOverlayProps(prompt)).toMatchObject({ mode: "save", selectedTargetId: null });
  // Only the candidate differs from the prompt above. Its id is selected though the save targets
  // don't list it, since the function doesn't compare the two.
  const known = { ...prompt, candidateId: "work", candidateName: "Trains" };
  expect(autofillOverlayProps(known)).toMatchObject({ mode: "update", selectedTargetId: "work" });
  expect(autofillOverlayProps(null)).toBeNull();
});
