import { z } from "zod";
import { action, type Tool } from "./tool.ts";

/** By these a call names a value that no model gets. */
export const secretName = {
  name: z.string().min(1).describe("The secret's name, or its id if others have that name"),
  field: z.string().optional().describe("Which of its values, if it has several"),
};

export const secret: Tool = {
  name: "secret",
  about:
    "The names of what the vault keeps. You never see a value: `terminal` and `http_request` take secrets by their names.",
  actions: {
    list: action({
      about: "all of the space, with what they are for",
      input: {},
      run(_, { service, message }) {
        const found = service.agentSecrets.list(message.spaceId);
        const names = found.map(({ name }) => name.toLowerCase());
        const lines = found.map(({ id, name, type, place }) => {
          const isShared = names.filter((other) => other === name.toLowerCase()).length > 1;
          return `${name} (${type}${place && `, in ${place}`}${isShared ? `, id ${id}` : ""})`;
        });
        return { content: lines.join("\n") || "The vault is empty.", total: lines.length };
      },
    }),
  },
};
