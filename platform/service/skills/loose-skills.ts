import { posix } from "node:path";
import type { Container } from "../files/containers.ts";
import type { ServiceParts } from "../parts.ts";
import { skillsFolder } from "./skill-rows.ts";

type Needed = "broadcasts" | "containers" | "files" | "folderWatches" | "skills";

/** Lists the skills that shells put into "Files". The service hears of these only by looking there. */
export function findLooseSkills(parts: Pick<ServiceParts, Needed>) {
  const { broadcasts, containers, files, folderWatches, skills } = parts;
  /** The containers of the spaces that somebody has been in. */
  const followed = new Set<string>();

  const lookAt = async (container: Container, path: string) => {
    // The file that makes a folder a skill may come later than that. A path may be that of a file, or have gone again.
    const within = posix.join(path, "any");
    await files.follow(container.spaceId, container.id, within).catch(() => {});
    skills.discover(container, path);
  };

  broadcasts.onOpen(() => {
    for (const spaceId of new Set(broadcasts.listeners().map((listener) => listener.spaceId))) {
      const container = containers.main(spaceId);
      if (followed.has(container.id)) continue;
      followed.add(container.id);
      for (const path of ["", skillsFolder]) void lookAt(container, path);
    }
  });
  folderWatches.onNews((container, path) => {
    const isSkill = path.split("/")[0] === skillsFolder;
    if (isSkill && followed.has(container.id)) void lookAt(container, path);
  });
}
