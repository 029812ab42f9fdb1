import { z } from "zod";
import type { Row } from "#shared/sync/schema.ts";
import { asSeen } from "../../../ai-safety/in-plain-sight.ts";
import { Refusal } from "../../../refusal.ts";
import { shownInstructions, skillsFolder, skillText } from "../../../skills/skill-rows.ts";
import { accessOf } from "../agent-access.ts";
import { fileHome } from "./file-home.ts";
import { action, type CallContext, type Tool } from "./tool.ts";

const name = z.string().trim().min(1);

export const skill: Tool = {
  name: "skill",
  about: "Instructions of the space for jobs that come again.",
  actions: {
    load: action({
      about: "reads one. Do so before you begin with what it is for",
      onlyReads: () => true,
      input: { name },
      async run({ name }, call) {
        const { container_drive_item_id, file_path } = skillNamed(name, call);
        const home = fileHome({ container_drive_item_id: String(container_drive_item_id) }, call);
        const content = await home.read(String(file_path));
        if (!content) throw new Refusal(404, `The file of "${name}" is missing.`);
        const text = skillText(content);
        if (text === null) throw new Refusal(422, `The file of "${name}" is no text.`);
        return asSeen(shownInstructions(text));
      },
    }),

    create: action({
      about: "writes down how a job is done",
      input: {
        name,
        description: z.string().trim().min(1).describe("When to use it, in one sentence"),
        content: z.string().trim().min(1).describe("The instructions, in markdown"),
      },
      async run({ name, description, content }, call) {
        if (find(name, call)) throw new Refusal(409, `There is a skill "${name}" already.`);
        const folder = name
          .toLowerCase()
          .replace(/[^\p{L}\p{N}]+/gu, "-")
          .replace(/^-|-$/g, "");
        const path = `${skillsFolder}/${folder || "skill"}/SKILL.md`;
        const home = fileHome({}, call);
        if (await home.info(path)) throw new Refusal(409, `${path} is there already.`);
        const head = ["name", name, "description", description].map((text) =>
          text.replace(/\s+/g, " "),
        );
        const text = `---\n${head[0]}: ${head[1]}\n${head[2]}: ${head[3]}\n---\n\n${content}\n`;
        return { content: `Wrote ${path}`, ...(await home.write(path, Buffer.from(text))) };
      },
    }),

    list: action({
      about: "those that you can use",
      onlyReads: () => true,
      input: {},
      run(_, call) {
        const { hasSkill } = accessOf(call.service, call.message);
        const usable = all(call).filter(hasSkill);
        const lines = usable.map(({ name, description, enabled }) => {
          return `${name}${enabled === 0 ? " (off)" : ""}: ${description}`;
        });
        return { content: lines.join("\n") || "There is none.", total: lines.length };
      },
    }),

    delete: action({
      about: "deletes one. The user finds it in the trash",
      input: { name },
      consequence: ({ name }) => `The skill "${name}" would go into the trash.`,
      run({ name }, call) {
        const found = skillNamed(name, call);
        const { entries, skills } = call.service;
        const file = {
          spaceId: call.message.spaceId,
          containerId: String(found.container_drive_item_id),
          path: String(found.file_path),
        };
        entries.delete(skills.folderOf(found) ?? file);
        return `Deleted ${name}`;
      },
    }),
  },
};

function all({ service, message }: CallContext): Row<"skills">[] {
  return service.database.all(
    "SELECT * FROM skills WHERE space_id = ? AND deleted_at IS NULL ORDER BY name",
    [message.spaceId],
  ) as Row<"skills">[];
}

function find(name: string, call: CallContext): Row<"skills"> | undefined {
  return all(call).find((row) => row.name?.toLowerCase() === name.toLowerCase());
}

function skillNamed(name: string, call: CallContext): Row<"skills"> {
  const found = find(name, call);
  if (!found) throw new Refusal(404, `There is no skill "${name}".`);
  if (accessOf(call.service, call.message).hasSkill(found)) return found;
  throw new Refusal(403, `The skill "${name}" is not among those that you can use.`);
}
