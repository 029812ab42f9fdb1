import { t } from "@lingui/core/macro";
import { WEB_ORIGIN } from "../../../build-settings/public-addresses.ts";
import { textOf } from "../../../json.ts";
import { normalizeToolInput } from "../../../tools/tool-input.ts";
import { deepLinkUrl } from "../../../url/build-deep-link.ts";
import { pathBeside } from "../../../url/path-beside.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { splitFsPath } from "../../files/drive/node-keys.ts";
import type { OpenOptions } from "../../workspace/panes/open-defaults.ts";
import { changeDisplayPath } from "../changes/turn-change.ts";
import { isToolCall, type ToolCallSegment } from "../thread/records/segments.ts";
import type { Thread } from "../thread/thread.ts";
import { buildFileEditCardState } from "../tool-calls/cards/file-edit-card.ts";
import { withLineAsPart } from "./link-chip-view.ts";

interface FilePlace {
  path: string;
  containerId?: string;
  computerId?: string;
}

/**
 * Opens a file that an agent names by its path alone: the newest one of that name with which it has worked in the thread
 * up to the message, else later, else that of the storage that every space has.
 */
export async function openNamedFile(
  thread: Thread,
  address: string,
  options: OpenOptions,
  messageId?: string,
): Promise<void> {
  const { runtime } = thread;
  const { path = "", hash = "" } = pathBeside("", withLineAsPart(address)) ?? {};
  const known = [...filesOf(thread, messageId)].find((file) =>
    `/${file.path}`.endsWith(`/${path}`),
  );
  const hasPlace = known?.containerId || known?.computerId;
  const file = hasPlace ? known : await findInStorage(runtime, known?.path ?? path);
  const spaceId = runtime.space.currentSpaceId;
  if (file?.containerId) {
    const url = deepLinkUrl.file(WEB_ORIGIN, file.containerId, file.path) + hash;
    void runtime.panes.navigation.smartOpenUrl(url, options);
  } else if (file && spaceId) {
    const { path: filePath, computerId } = file;
    const config = { type: "file", spaceId, computerId, filePath } as const;
    runtime.panes.navigation.openResource({ ...options, config }).revealPart(`file:///${hash}`);
  } else {
    runtime.toast.error(t`File not found`);
  }
}

/** The newest first, but for what came after the message: that may be another file of the same name. */
function* filesOf({ runtime, threadId, view }: Thread, messageId?: string): Generator<FilePlace> {
  const { messages } = view;
  const end = messages.findIndex(({ id }) => id === messageId) + 1;
  for (const { segments } of [...messages.slice(end), ...messages.slice(0, end)].toReversed()) {
    for (const call of segments.toReversed()) {
      if (isToolCall(call) && call.name === "fs") yield placeOf(call);
    }
  }
  // Programs that it has run write files too.
  const rows = runtime.changes.turnChangePaths.toReversed();
  for (const row of [...rows.filter((each) => each.messageId === messageId), ...rows]) {
    const { containerId, computerId } = row;
    if (row.threadId === threadId) yield { path: changeDisplayPath(row), containerId, computerId };
  }
}

/** What was copied or moved is where it went. */
function placeOf(call: ToolCallSegment): FilePlace {
  const place = buildFileEditCardState(call);
  const { target_path, ...target } = normalizeToolInput(call.input);
  const path = textOf(target_path);
  if (!path || call.status !== "success") return place;
  const containerId = textOf(target.target_container_drive_item_id);
  const computerId = textOf(target.target_computerId);
  return containerId || computerId ? { path, containerId, computerId } : { ...place, path };
}

async function findInStorage(
  { drive, fs }: AppRuntime,
  path: string,
): Promise<FilePlace | undefined> {
  await drive.openTree();
  const containerId = drive.tree?.items.items.find(({ isManaged }) => isManaged)?.id;
  const { dirPath, entryName } = splitFsPath(path);
  if (!containerId) return undefined;
  // Without a connection it is what was seen last that counts.
  const entries = await fs.readEntries(containerId, dirPath);
  return entries?.some(({ name }) => name === entryName) ? { path, containerId } : undefined;
}
