import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { statsAt } from "../../files/disk-paths.ts";
import type { StagedWrites } from "../../files/staged-writes.ts";
import type { ServiceSettings } from "../../settings.ts";
import { runGit } from "../checkout/run-git.ts";
import { type FirstCommit, importStream } from "./import-stream.ts";
import { sampleOwner, sampleRepositories } from "./sample-repositories.ts";

/** The owner of the repositories of apps. */
const apps = "apps";

const ending = ".git";

/** What may be the service's, before the name of a repository. */
const ownAddress = /http:\/\/127\.0\.0\.1:\d+\/git(?=\/(\w[\w.-]*\/\w[\w.-]*)\.git\b)/g;

export interface HostedRepository {
  /** With its owner, as in "acme/website". */
  name: string;
  folder: string;
  /** Anybody may read it. */
  isPublic: boolean;
  /** What is pushed there runs on a computer, from its next pull or start on. */
  isOfApp: boolean;
}

export interface NewRepository extends Omit<HostedRepository, "folder" | "isOfApp"> {
  /** Refuses every push. */
  isProtected?: boolean;
  commits?: FirstCommit[];
}

/** Git's own mark of a repository that anybody may read. */
const publicMark = "git-daemon-export-ok";

/** Git asks this program for each branch that a push would change. */
const protectingHook = `#!/bin/sh
echo "error: Protected branch update failed for $1." >&2
exit 1
`;

export function appRepository(appId: string): string {
  return `${apps}/${appId}`;
}

/** Where git reaches the repository of an app. */
export function appRepositoryUrl(
  { codeHostUrl }: Pick<ServiceSettings, "codeHostUrl">,
  appId: string,
): string {
  return `${codeHostUrl}/${appRepository(appId)}${ending}`;
}

/** The repositories that the service holds itself: bare ones, in a folder for each owner. */
export class CodeHost {
  readonly folder: string;
  private samples: Promise<unknown> | undefined;

  constructor(
    dataFolder: string,
    private readonly staged: StagedWrites,
  ) {
    this.folder = resolve(dataFolder, "repositories");
  }

  async find(name: string): Promise<HostedRepository | null> {
    await this.addSamples(name);
    const folder = this.folderOf(name);
    if (!statsAt(folder)?.isDirectory()) return null;
    // Some disks take capitals for small letters.
    const isOfApp = name.toLowerCase().startsWith(appRepository(""));
    return { name, folder, isPublic: existsSync(join(folder, publicMark)), isOfApp };
  }

  /** The text with all addresses of repositories here below this one, whichever port the service had before. */
  readdress(text: string, codeHostUrl: string): string {
    return text.replace(ownAddress, (before, name) =>
      statsAt(this.folderOf(name)) ? codeHostUrl : before,
    );
  }

  /** Without those of apps, whose names are known in their spaces alone. */
  async ofOwner(owner: string): Promise<HostedRepository[]> {
    await this.addSamples(`${owner}/`);
    const folder = join(this.folder, owner);
    if (!isName(owner) || !statsAt(folder)?.isDirectory()) return [];
    const names = readdirSync(folder).filter((name) => isName(name) && name.endsWith(ending));
    const found = names
      .sort()
      .map((name) => this.find(`${owner}/${name.slice(0, -ending.length)}`));
    return (await Promise.all(found)).flatMap((one) => (one && !one.isOfApp ? one : []));
  }

  /** Makes a repository; one that is there already stays as it is. */
  async create({ name, isPublic, isProtected, commits = [] }: NewRepository): Promise<void> {
    const folder = this.folderOf(name);
    if (existsSync(folder)) return;
    // It is there whole or not at all.
    const unfinished = this.staged.newPlace();
    mkdirSync(unfinished);
    try {
      await git(unfinished, ["init", "--quiet", "--bare", "--template=", "--initial-branch=main"]);
      if (commits.length > 0) {
        await git(unfinished, ["fast-import", "--quiet"], importStream(commits));
      }
      if (isPublic) writeFileSync(join(unfinished, publicMark), "");
      if (isProtected) {
        mkdirSync(join(unfinished, "hooks"));
        writeFileSync(join(unfinished, "hooks/update"), protectingHook, { mode: 0o755 });
      }
      mkdirSync(dirname(folder), { recursive: true });
      renameSync(unfinished, folder);
    } finally {
      rmSync(unfinished, { recursive: true, force: true });
    }
  }

  async remove(name: string): Promise<void> {
    this.staged.removeAll(this.folderOf(name));
  }

  private folderOf(name: string): string {
    if (!name.split("/").every(isName)) throw new Error(`"${name}" is no name of a repository`);
    return join(this.folder, name + ending);
  }

  /** They are made when somebody first asks for one of their owner. */
  private async addSamples(name: string): Promise<void> {
    if (!name.toLowerCase().startsWith(sampleOwner)) return;
    this.samples ??= Promise.all(sampleRepositories.map((sample) => this.create(sample)));
    await this.samples;
  }
}

function isName(text: string): boolean {
  return /^\w[\w.-]*$/.test(text);
}

async function git(folder: string, args: string[], input?: string) {
  const { exitCode, stderr } = await runGit(folder, args, { input });
  if (exitCode !== 0) throw new Error(`git ${args[0]} failed: ${stderr}`);
}
