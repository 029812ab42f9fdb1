import { createReadStream, readlinkSync } from "node:fs";
import { join } from "node:path";
import type { ProcessResult } from "#shared/device/run-process.ts";
import { entryAt } from "../../files/disk-paths.ts";
import { Refusal } from "../../refusal.ts";
import type { ChangedFile, FileVersion, Side } from "./checkout-status.ts";
import type { RunGit } from "./run-git.ts";

/** What a conflict ends with: a version, or the file as it stands. */
export type Solution = Side | "file";

export type Conflict = Required<Pick<ChangedFile, "path" | "versions">>;

const submoduleMode = "160000";

const largestShownBytes = 20_000_000;

/** Each question takes a process, and no system takes a command of any length. */
const askedAtOnce = 500;

/** By the versions that there are: of the common base, ours and theirs. */
const codeOfStages: Record<string, string> = {
  "123": "UU",
  "23": "AA",
  "12": "UD",
  "13": "DU",
  "2": "AU",
  "3": "UA",
  "1": "DD",
};

/** The files of a checkout that a merge could not put together. */
export class Conflicts {
  constructor(
    private readonly folder: string,
    private readonly run: RunGit,
  ) {}

  /**
   * Notes how much is left of each conflict. Without markers it counts as one until somebody has chosen or changed
   * the file.
   */
  async countLeft(files: readonly ChangedFile[]): Promise<void> {
    const unmarked: ChangedFile[] = [];
    for (const file of files) {
      const count = await this.countInText(file);
      file.conflictMarkerCount = count ?? 0;
      if (count === null) unmarked.push(file);
    }
    while (unmarked.length > 0) {
      const untouched = await this.untouched(unmarked.splice(0, askedAtOnce));
      for (const file of untouched) file.conflictMarkerCount = 1;
    }
  }

  /** Null for a file without markers that both sides have changed. */
  private async countInText({ path, status, versions }: ChangedFile): Promise<number | null> {
    // Gone from both sides.
    if (status === "DD") return 0;
    const isChangedByBoth = status === "UU" || status === "AA";
    if (!isChangedByBoth || versions?.ours?.mode === submoduleMode) return 1;
    const { edges, middles } = await countMarkers(join(this.folder, path));
    if (edges > 0) return edges;
    if (middles > 0 && !(await this.haveMiddles(versions))) return middles;
    return null;
  }

  private async untouched(files: readonly ChangedFile[]): Promise<ChangedFile[]> {
    const oursOf = ({ versions }: ChangedFile) => versions?.ours?.id;
    // Of a picture git leaves ours in place. A text that was merged had markers, and may end as ours.
    const left = await this.leftByMerge(files.map(({ path }) => path));
    const pictures = files.filter(
      (file) => left.get(file.path) === oursOf(file) && entryAt(join(this.folder, file.path)),
    );
    const ids = await this.idsOf(pictures.map(({ path }) => path));
    // What can't be read is not solved.
    return pictures.filter((file) => {
      const id = ids.get(file.path);
      return !id || id === oursOf(file);
    });
  }

  /**
   * The conflicts that were solved since the merge began. Git keeps their versions, so that one may choose again.
   *
   * @param changes all that differs from the last commit.
   */
  async solved(changes: readonly ChangedFile[]): Promise<ChangedFile[]> {
    const changed = new Map(changes.map((file) => [file.path, file]));
    return [...(await this.list("--resolve-undo"))].map(([path, stages]) => {
      const versions = versionsIn(stages);
      const idOf = (side: Side) => versions[side]?.id ?? null;
      const change = changed.get(path);
      const indexedId = change ? (change.indexedId ?? null) : idOf("ours");
      return {
        path,
        status: codeOfStages[Object.keys(stages).join("")] ?? "UU",
        conflictMarkerCount: 0,
        // Of a submodule only the index has the chosen version.
        isStaged: !change || change.isSubmodule || change.isStaged,
        indexedId,
        chosenSide: (["ours", "theirs"] as const).find((side) => idOf(side) === indexedId),
        versions,
      };
    });
  }

  /** Null where there is none. */
  async find(path: string, { alsoSolved }: { alsoSolved: boolean }): Promise<Conflict | null> {
    const kinds = alsoSolved ? ["--unmerged", "--resolve-undo"] : ["--unmerged"];
    const stages = (await this.list(...kinds)).get(path);
    return stages ? { path, versions: versionsIn(stages) } : null;
  }

  /** Null where that side has deleted the file. */
  async version({ versions }: Conflict, side: Side): Promise<Buffer | null> {
    const { id, mode } = versions[side] ?? {};
    if (!id) return null;
    // The words of git's own comparisons.
    if (mode === submoduleMode) return Buffer.from(`Subproject commit ${id}\n`);
    const size = Number((await this.run(["cat-file", "-s", id])).stdout);
    if (size > largestShownBytes) throw new Refusal(413, "This file is too large to show.");
    const { exitCode, stdout, stderr } = await this.run(["cat-file", "blob", id], {
      encoding: "latin1",
    });
    if (exitCode !== 0) throw new Refusal(409, stderr.trim());
    return Buffer.from(stdout, "latin1");
  }

  /** Puts a version into the file and the index. */
  async choose({ path, versions }: Conflict, side: Side): Promise<ProcessResult> {
    const version = versions[side];
    if (!version) {
      return this.run(["rm", "--quiet", "--force", "--ignore-unmatch", "--", path]);
    }
    const input = `${version.mode} ${version.id}\t${path}\0`;
    const indexed = await this.run(["update-index", "-z", "--index-info"], { input });
    if (indexed.exitCode !== 0) return indexed;
    return this.restore([path]);
  }

  /** Git would keep each that was changed since it was solved, and with it the merge. */
  async restoreSolved(): Promise<void> {
    const solved = await this.list("--resolve-undo");
    if (solved.size > 0) await this.restore([...solved.keys()]);
  }

  /** Makes the files what the index has. It then knows them, without which git would not end a merge. */
  private restore(paths: readonly string[]): Promise<ProcessResult> {
    const input = paths.join("\0");
    return this.run(["checkout-index", "--force", "--index", "-z", "--stdin"], { input });
  }

  /** Somebody has worked on the file since the merge, and nothing else has what it holds. */
  async isEdited({ path, versions }: Conflict): Promise<boolean> {
    // Only the index has the version of a submodule.
    if (versions.ours?.mode === submoduleMode) return false;
    if (!entryAt(join(this.folder, path))) return false;
    const now = (await this.idsOf([path])).get(path);
    if (!now) return true;
    if (now === versions.ours?.id || now === versions.theirs?.id) return false;
    return now !== (await this.leftByMerge([path])).get(path);
  }

  /** The versions of such files by their paths, numbered as in `codeOfStages`. */
  private async list(...kinds: string[]): Promise<Map<string, Record<string, FileVersion>>> {
    const { stdout } = await this.run(["ls-files", ...kinds, "-z"]);
    const found = new Map<string, Record<string, FileVersion>>();
    for (const entry of stdout.split("\0")) {
      const [, mode = "", id = "", stage = "", path] =
        entry.match(/^(\d+) (\w+) (\d)\t(.+)$/s) ?? [];
      if (path) found.set(path, { ...found.get(path), [stage]: { mode, id } });
    }
    return found;
  }

  /** Such a line also underlines a heading. */
  private async haveMiddles(versions: ChangedFile["versions"]): Promise<boolean> {
    for (const version of [versions?.ours, versions?.theirs]) {
      const text = version ? (await this.run(["cat-file", "blob", version.id])).stdout : "";
      if (/^={7}\r?$/m.test(text)) return true;
    }
    return false;
  }

  /** Git's ids of files as the merge has written them, by their paths. */
  private async leftByMerge(paths: readonly string[]): Promise<Map<string, string>> {
    if (paths.length === 0) return new Map();
    const { stdout } = await this.run(["ls-tree", "-z", "AUTO_MERGE", "--", ...paths]);
    const entries = stdout.matchAll(/\w+ \w+ (\w+)\t([^\0]+)\0/g);
    return new Map([...entries].map(([, id = "", path = ""]) => [path, id]));
  }

  /** The ids of files as they are now. Of a link git would read the file behind it. */
  private async idsOf(paths: readonly string[]): Promise<Map<string, string>> {
    const links = new Map<string, string>();
    for (const path of paths) {
      const place = join(this.folder, path);
      if (entryAt(place)?.isSymbolicLink()) links.set(path, readlinkSync(place));
    }
    const ids = new Map<string, string>();
    const files = paths.filter((path) => !links.has(path));
    if (files.length > 0) {
      const hashed = (await this.run(["hash-object", "--", ...files])).stdout.split("\n");
      for (const [index, path] of files.entries()) ids.set(path, hashed[index] ?? "");
    }
    for (const [path, input] of links) {
      ids.set(path, (await this.run(["hash-object", "--stdin"], { input })).stdout.trim());
    }
    return ids;
  }
}

function versionsIn(stages: Record<string, FileVersion>): Record<Side, FileVersion | null> {
  return { ours: stages[2] ?? null, theirs: stages[3] ?? null };
}

/** The lines of a file that begin or end a conflict, and those that part its sides. */
async function countMarkers(file: string): Promise<{ edges: number; middles: number }> {
  const count = { edges: 0, middles: 0 };
  if (!entryAt(file)?.isFile()) return count;
  // A marker with the ends of its line is longer, so none is counted twice.
  let rest = "\n";
  const look = (chunk: string) => {
    const text = rest + chunk;
    count.edges += text.match(/\n(?:<{7}|>{7})(?=[ \r\n])/g)?.length ?? 0;
    count.middles += text.match(/\n={7}(?=[\r\n])/g)?.length ?? 0;
    rest = text.slice(-8);
  };
  for await (const chunk of createReadStream(file, "latin1")) look(chunk);
  look("\n");
  return count;
}
