import { asSeen } from "../../../ai-safety/in-plain-sight.ts";
import { isUpload } from "../../../thread-files/thread-files.ts";
import type { UserMessage } from "../../rows/message-rows.ts";
import { withoutMiddle } from "../tools/tool-results.ts";
import { type Content, pictureMark } from "./pictures.ts";

/** What the user has written, with the names of the files that came along, and the pictures among them. */
export function userContent({ files, id, isNotice, text }: UserMessage, maxChars: number): Content {
  const told = withoutMiddle(text, maxChars, id);
  if (isNotice) return [{ type: "text", text: notification(told) }];
  const lines = files.map(({ containerId, fileName, path }) => {
    // Uploads lie in no container of the drive, though clients name one.
    const isInDrive = containerId && !isUpload(path);
    // A name may have several lines, which would look like the user's.
    const [name, place] = [fileName ?? path, path].map((text) => JSON.stringify(text));
    return `- ${name} (${isInDrive ? `${place} in the container ${containerId}` : place})`;
  });
  if (files.some(({ path }) => isUpload(path) && pictureMark(path).length === 0)) {
    lines.push(
      'The tool "fs" reads the texts among them. Others, such as a PDF, it copies to where programs can read them.',
    );
  }
  const attached =
    lines.length > 0 ? `\n\n<attached>\n${asSeen(lines.join("\n"))}\n</attached>` : "";
  return [
    { type: "text", text: told + attached },
    ...files.flatMap(({ path }) => pictureMark(path)),
  ];
}

/** What the service tells the model where a word of the user would stand. */
export function notification(text: string): string {
  return `<notification>\n${text}\n</notification>`;
}
