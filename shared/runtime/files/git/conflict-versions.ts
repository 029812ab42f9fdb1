import { t } from "@lingui/core/macro";
import { createTwoFilesPatch } from "diff";
import { type ChangedFile, type ConflictSide, isConflicted } from "../../../types/changed-files.ts";
import { isTextFilePath, mediaKindFromPath, mediaTypeFromPath } from "../../../types/file-types.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { GitApi, Solution } from "../../ground/api/git-api.ts";
import type { GitDiff } from "./commit-dialog-props.ts";

/** Beyond these a comparison takes longer than it helps. */
const longestComparisonMs = 500;

/** Reads the sides of a conflict, to be looked at before one is chosen. */
export class ConflictVersions {
  private pictureAddress: string | null = null;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly api: GitApi,
  ) {}

  close() {
    if (this.pictureAddress) URL.revokeObjectURL(this.pictureAddress);
    this.pictureAddress = null;
  }

  /** A text is marked where it differs from the other side. */
  async read(itemId: string, path: string, side: ConflictSide): Promise<GitDiff> {
    const spaceId = this.runtime.space.currentSpaceId ?? "";
    const load = (which: ConflictSide) => this.api.gitVersion(spaceId, itemId, path, which);
    const [file, other] = await Promise.all([
      load(side),
      load(side === "ours" ? "theirs" : "ours"),
    ]);
    const none = { diff: "", content: "", truncated: false };
    if (!file) return { ...none, note: t`This side has deleted the file` };
    if (mediaKindFromPath(path) === "image") return { ...none, picture: this.hold(file, path) };
    const content = await textOf(file);
    if (content === null) return { ...none, note: t`This file can't be shown` };
    const before = (other && (await textOf(other))) ?? "";
    const options = { timeout: longestComparisonMs };
    const diff = createTwoFilesPatch(path, path, before, content, "", "", options) ?? "";
    return { ...none, diff, content };
  }

  private hold(picture: Blob, path: string): string {
    this.close();
    this.pictureAddress = URL.createObjectURL(
      new Blob([picture], { type: mediaTypeFromPath(path) }),
    );
    return this.pictureAddress;
  }
}

/** What can be looked at, the most telling first. Only a text has both sides in one file, between markers. */
export function versionsOf(file: ChangedFile | undefined): Solution[] {
  if (!file || !isConflicted(file)) return ["file"];
  const isChangedByBoth = file.status === "UU" || file.status === "AA";
  const isMerged = isChangedByBoth && isTextFilePath(file.path);
  return isMerged ? ["file", "ours", "theirs"] : ["ours", "theirs"];
}

async function textOf(file: Blob): Promise<string | null> {
  const { decodeText } = await import("../../../sync/decode-text.ts");
  const decoded = decodeText(new Uint8Array(await file.arrayBuffer()));
  return decoded.kind === "text" ? decoded.text.replaceAll(/\r\n?/g, "\n") : null;
}
