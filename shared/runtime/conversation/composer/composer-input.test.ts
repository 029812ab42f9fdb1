/*
 * Drives a bare ComposerInput through its setters and reads back the derived getters, with no
 * thread or upload behind it. One more test checks how menu groups are joined. The inputs are
 * built afresh in each test, and the one photo they share can be shared because updates replace an
 * attachment instead of changing it.
 */
import { expect, test } from "vitest";
import { type ComposerAttachment, ComposerInput } from "./composer-input.ts";
import { joinMenuGroups } from "./composer-menu.ts";

const photo: ComposerAttachment = {
  id: "p",
  name: "p.png",
  mimeType: "image/png",
  fileType: "image",
  previewUrl: "blob:p",
  status: "ready",
  progress: 100,
};

test("submits the editor's form of the text as it is", () => {
  const input = new ComposerInput();
  input.setup({ text: "a", serializedText: "a &lt; b" });
  expect(input.submitText).toBe("a &lt; b");
  // Setting the text directly drops the serialized form, so the blank is what counts, and it trims
  // to nothing.
  input.setText(" ");
  expect(input.hasContent).toBe(false);
});

test("a file alone is content, and a reset keeps the choices", () => {
  const input = new ComposerInput();
  input.setup({ files: [photo], notificationPriority: "high" });
  input.setModelId("chosen");
  input.loadModelId("loaded");
  expect([input.hasContent, input.inputPlaceholder]).toEqual([true, "Attached 1 file"]);
  input.reset();
  expect(input).toMatchObject({
    hasContent: false,
    modelId: "chosen",
    notificationPriority: "high",
  });
});

test("tells whether the choice of photos has changed since the picker opened", () => {
  const input = new ComposerInput();
  input.addFile(photo);
  input.initDraftPhotos([{ uri: "blob:p" }, { uri: "blob:q" }]);
  expect([input.draftPhotoUrisList, input.hasDraftPhotoDiff]).toEqual([["blob:p"], false]);
  input.toggleDraftPhoto("blob:p");
  // One photo went and one came, so the sizes match and membership alone shows the difference.
  input.toggleDraftPhoto("blob:q");
  expect([input.draftPhotoUrisList, input.hasDraftPhotoDiff]).toEqual([["blob:q"], true]);
});

test("separates only the groups of a menu that have items", () => {
  expect(joinMenuGroups([], [1, 2], [], [3])).toEqual([1, 2, { kind: "separator" }, 3]);
});
