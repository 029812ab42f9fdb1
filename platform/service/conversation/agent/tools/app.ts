import { randomUUID } from "node:crypto";
import { z } from "zod";
import { requireReach } from "../../../computers/current-caller.ts";
import { hasComputers } from "./computer-facts.ts";
import { action, nameInSpace, type Tool } from "./tool.ts";

export const app: Tool = {
  name: "app",
  about: "The apps of this space.",
  isOffered: hasComputers,
  actions: {
    create: action({
      about: "makes one from a template, as a repository in the drive whose files you can change",
      input: { name: z.string().trim().min(1) },
      async run({ name }, { service, message }) {
        requireReach();
        const id = randomUUID();
        await service.newApps.create(message, id, name);
        const given = service.rows.read("drive_items", id)?.name;
        return `Created the app ${given}. How it is made stands in its skills/board/SKILL.md. Its container in the drive, and appId, is ${id}.`;
      },
    }),
    list: action({
      about: "all of them",
      onlyReads: () => true,
      input: {},
      run(_, { service, message }) {
        const found = service.database.all(
          `SELECT id, name FROM drive_items
           WHERE space_id = ? AND type = 'app' AND deleted_at IS NULL ORDER BY name`,
          [message.spaceId],
        );
        const lines = found.map(({ id, name }) => `${name} (app ${id})`);
        return { content: lines.join("\n") || "There is none.", total: lines.length };
      },
    }),
    delete: action({
      about: "deletes one with its repository and its releases",
      input: { appId: z.string() },
      consequence: ({ appId }, call) =>
        `"${nameInSpace("drive_items", appId, call)}" would be deleted with its repository and its releases.`,
      async run({ appId }, call) {
        await call.ask(`POST /apps/${encodeURIComponent(appId)}/delete`);
        return "Deleted";
      },
    }),
  },
};
