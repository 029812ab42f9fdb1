import { t } from "@lingui/core/macro";
import { action } from "mobx";
import { toError } from "../../to-error.ts";
import type { FileTabConfig } from "../../types/tab-config.ts";
import type { AppRuntime } from "../app-runtime.ts";
import type { FileContent } from "../files/file-content.ts";
import { fileLocationFromTarget } from "../files/file-location.ts";
import type { FileTab, TabCloseConfirm } from "./open-tab.ts";

const imageFile = /\.(png|jpe?g|gif|webp|bmp|ico|avif)$/i;
const playedFile = /\.(mp4|webm|mov|m4v|ogv|mp3|wav|m4a|aac|ogg|flac|opus)$/i;

/** Completes a reference to a file, so that its location and its plain fields agree. */
export function fileTabStateFromLocation(reference: Partial<FileTabConfig>): FileTabConfig {
  const spaceId = reference.spaceId || reference.location?.spaceId;
  const filePath = reference.filePath || reference.location?.path;
  if (!spaceId) throw new Error("Cannot create file state without a space");
  if (!filePath) throw new Error("Cannot create file state without a path");
  const text = reference.text ?? "";
  const state: FileTabConfig = { ...reference, type: "file", spaceId, filePath, text };
  const location = fileLocationFromTarget(state);
  if (!location) return state;
  const { containerId: _container, computerId: _computer, driveItemId, ...rest } = state;
  const placed = { ...rest, location, spaceId: location.spaceId, filePath: location.path };
  if (location.type === "computer") return { ...placed, computerId: location.computerId };
  const { containerId } = location;
  return { ...placed, containerId, driveItemId: location.driveItemId ?? driveItemId };
}

/** Has an open tab take what a request for its file knows. Unsaved edits stay. */
export function updateFileTab({ content }: FileTab, state: FileTabConfig) {
  const { text, savedText, location } = state;
  for (const field of ["driveItemId", "containerId", "computerId", "contentType"] as const) {
    if (state[field] !== undefined) content[field] = state[field];
  }
  content.filePath = state.filePath;
  // Edits that were stored once are older than what the open tab has.
  if (text && text !== "Loading…" && savedText === undefined && !content.isDirty) {
    content.setLoaded(text);
  }
  if (location) content.applyLocation(location);
}

export const refreshFileTab = action(({ content }: FileTab, runtime: AppRuntime) => {
  if (content.loadState === "loaded" && isMediaPlaceholder(content)) {
    content.text = content.savedText = "";
    content.contentType = undefined;
    content.loadState = "loading";
  }
  if (content.loadState === "loaded") content.ensureHtmlPreviewSrc();
  // The content's state tells of a failure.
  else content.load(runtime).catch(() => {});
});

/** Whether the text only tells of a picture, sound or film, and is not its content. */
function isMediaPlaceholder({ fileTier, filePath, contentType, text }: FileContent) {
  const isImage = imageFile.test(filePath);
  if (fileTier !== "binary" || !(isImage || playedFile.test(filePath))) return false;
  if (contentType?.split(";")[0]?.trim().toLowerCase() === "application/json") return true;
  return isImage && /^https?:\/\//i.test(text);
}

/** A text is kept only while it is nowhere else: a saved one would hide a newer, or be an address with a token. */
export function storedFileConfig({ config, content }: FileTab): FileTabConfig {
  const { text: _text, savedText: _savedText, ...file } = config;
  return content.isDirty ? { ...file, text: content.text, savedText: content.savedText } : file;
}

/** What a file tab with unsaved edits asks. After a failure to save, the tab stays. */
export function unsavedFileConfirm(tab: FileTab, runtime: AppRuntime): TabCloseConfirm {
  const { content, title } = tab;
  const stay = () => tab.setPendingClose(false);
  const close = () => runtime.panes.closeTabById(tab.id, { force: true });
  const save = () => {
    stay();
    content.save(runtime).then(
      () => content.isDirty || close(),
      (error) => runtime.toast.error(toError(error).message),
    );
  };
  const discard = action(() => {
    content.text = content.savedText;
    close();
  });
  return {
    title: t`Save your changes to ${title}?`,
    options: [
      { id: "cancel", label: t`Cancel`, kind: "cancel", run: stay },
      { id: "save", label: t`Save`, kind: "default", run: save },
      { id: "discard", label: t`Don't save`, kind: "destructive", run: discard },
    ],
  };
}
