import { z } from "zod";
import { Refusal } from "../../../refusal.ts";
import { fileHome } from "./file-home.ts";
import { writeText } from "./known-text.ts";
import { action, optionalId, type Tool } from "./tool.ts";

const unbound = { plan_container_drive_item_id: null, plan_file_path: null };

export const plan: Tool = {
  name: "plan",
  about:
    "The plan of this conversation: a markdown file with a checklist that the user sees and can start. Change it with `fs`, and check off what is done. Small jobs need none.",
  actions: {
    set: action({
      about: "writes one with `content`, or takes a file that is there",
      input: {
        path: z
          .string()
          .regex(/^[^/].*\.plan\.md$/, 'This has to end in ".plan.md"')
          .describe('Such as "Plans/launch.plan.md"'),
        content: z.string().optional(),
        container_drive_item_id: optionalId.describe('Without it the storage "Files"'),
      },
      async run({ path, content, ...place }, call) {
        const home = fileHome(place, call);
        if (!home.container) throw new Refusal(422, "A plan has to lie in the space's own drive.");
        const written = content === undefined ? {} : await writeText(path, content, place, call);
        const bytes = content === undefined ? await home.read(path) : Buffer.from(content);
        if (!bytes) throw new Refusal(404, `There is no file "${path}".`);
        const containerDriveItemId = home.container.id;
        call.around.parts.rows.threads.update(call.message.threadId, {
          plan_container_drive_item_id: containerDriveItemId,
          plan_file_path: path,
        });
        const row = {
          containerDriveItemId,
          filePath: path,
          content: new TextDecoder().decode(bytes),
        };
        return { content: "The plan is set.", row, ...written };
      },
    }),

    unset: action({
      about: "leaves this conversation without a plan. The file stays",
      input: {},
      run(_, { around, message }) {
        around.parts.rows.threads.update(message.threadId, unbound);
        return "The plan is unset.";
      },
    }),
  },
};
