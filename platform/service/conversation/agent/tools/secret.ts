import { z } from "zod";
import { action, type Tool } from "./tool.ts";

/** By these a call names a value that no model gets. */
export const secretName = {
  name: z.string().min(1).describe("The secret's name"),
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
        const found = service.database.all(
          `SELECT s.name, s.type, c.name AS collection, e.name AS environment FROM secrets s
             LEFT JOIN secret_collections c ON c.id = s.collection_id
             LEFT JOIN secret_environments e ON e.id = s.environment_id
           WHERE s.space_id = ? AND s.type <> 'app_credential' ORDER BY s.name`,
          [message.spaceId],
        );
        const lines = found.map(({ name, type, collection, environment }) => {
          const place = [collection, environment].filter(Boolean).join("/");
          return `${name} (${type}${place && `, in ${place}`})`;
        });
        return { content: lines.join("\n") || "The vault is empty.", total: lines.length };
      },
    }),
  },
};
