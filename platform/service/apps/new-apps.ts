import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { slugifyAppName } from "#shared/url/app-slug.ts";
import { computersAreOff } from "../computers/reach.ts";
import { wakeOrRefuse } from "../computers/refusals.ts";
import { appRepository, appRepositoryUrl } from "../git/code-host/code-host.ts";
import { addRepositoryItem } from "../git/connecting/connect-repository.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";

/** In the built service it lies in the same place beside this code. */
const templateFolder = join(import.meta.dirname, "template");

type Parts = Pick<
  ServiceParts,
  | "appConfigs"
  | "clock"
  | "clones"
  | "cloudComputers"
  | "codeHost"
  | "computerLifecycle"
  | "containers"
  | "database"
  | "driveItems"
  | "rows"
  | "settings"
>;

/** Makes apps from the template: each is a repository, with a checkout on the cloud computer of its space. */
export class NewApps {
  constructor(private readonly parts: Parts) {}

  /** Settles when its files are there. The name may get a number. */
  async create(
    { spaceId, userId }: { spaceId: string; userId: string },
    id: string,
    name: string,
  ): Promise<void> {
    const { appConfigs, clock, clones, codeHost, rows, settings } = this.parts;
    if (!rows.hasKnown("drive_items", id)) {
      const computerId = await this.readyComputer(spaceId);
      const repository = appRepository(id);
      const author = "Tovane <agent@tovane.example>";
      const message = "Begin the app\n";
      const first = {
        branch: "main",
        author,
        message,
        time: clock.now(),
        files: readTemplate(id, name),
      };
      await codeHost.create({ name: repository, isPublic: true, commits: [first] });
      addRepositoryItem(this.parts, computerId, {
        id,
        space_id: spaceId,
        name,
        type: "app",
        created_by: userId,
        repo_url: appRepositoryUrl(settings, id),
        app_repo_id: repository,
        app_repo_status: "present",
      });
      await clones.begin(id);
    }
    const error = rows.read("drive_items", id)?.sync_error;
    if (error) throw new Refusal(409, error);
    await appConfigs.readFirst(id);
  }

  private async readyComputer(spaceId: string): Promise<string> {
    const { cloudComputers, settings } = this.parts;
    if (settings.computers === "off") throw new Refusal(403, computersAreOff);
    const computerId = cloudComputers.ensure(spaceId);
    await wakeOrRefuse(this.parts, spaceId, computerId);
    return computerId;
  }
}

/**
 * The texts of its files, by their paths. Where processes keep their data is named after the app: the drafts of a space
 * share a home, and others there may have had the same name.
 */
function readTemplate(appId: string, appName: string): Record<string, string> {
  const dataFile = `${slugifyAppName(appName) || "app"}-${appId.slice(0, 4)}.json`;
  const entries = readdirSync(templateFolder, { recursive: true, withFileTypes: true });
  return Object.fromEntries(
    entries
      .filter((entry) => entry.isFile())
      .map(({ parentPath, name }) => {
        const file = join(parentPath, name);
        const text = readFileSync(file, "utf8").replaceAll("board.json", dataFile);
        return [file.slice(templateFolder.length + 1), text];
      }),
  );
}

/** What its skill says of data that users share. Apps that were made earlier have an older skill. */
export function sharedDataGuide(): string {
  const skill = readFileSync(join(templateFolder, "skills/board/SKILL.md"), "utf8");
  return /^## What all users share\n.*?(?=\n## )/ms.exec(skill)?.[0] ?? "";
}
