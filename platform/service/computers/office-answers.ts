import { z } from "zod";
import { statsAt } from "../files/disk-paths.ts";
import { type FilePlace, placeOnComputer } from "../files/file-place.ts";
import { fileNotFound } from "../files/not-found.ts";
import { openDiskFile } from "../files/open-file.ts";
import type { ServiceParts } from "../parts.ts";
import { parseBody, Refusal } from "../refusal.ts";
import { OFFICE_ID } from "./office.ts";
import { commandParams, runCommand } from "./run-command.ts";

const ofFile = z.object({ filePath: z.string() });

const officeRequest = z.discriminatedUnion("method", [
  z.object({ method: z.literal("fs.read"), params: ofFile }),
  z.object({ method: z.literal("fs.write"), params: ofFile.extend({ data: z.base64() }) }),
  z.object({ method: z.literal("process.exec"), params: commandParams }),
]);

/** What the service itself answers for the sample computer. The base64 of a file comes bit by bit. */
export async function* answerForOffice(
  parts: ServiceParts,
  spaceId: string,
  given: object,
  signal: AbortSignal,
): AsyncGenerator<string, unknown> {
  const request = parseBody(officeRequest, given);
  if (request.method === "process.exec") {
    const disk = parts.containers.computerFolder(OFFICE_ID, spaceId);
    return runCommand(disk, request.params, signal);
  }
  const { filePath } = request.params;
  const place = placeOnComputer(spaceId, OFFICE_ID, filePath);
  if (!place) throw new Refusal(400, `"${filePath}" is no path of a file.`);
  if (request.method === "fs.read") return yield* readFile(parts, place);
  parts.files.write(place, Buffer.from(request.params.data, "base64"));
  return { success: true };
}

async function* readFile(
  { files }: ServiceParts,
  place: FilePlace,
): AsyncGenerator<string, object> {
  const path = files.pathOf(place);
  if (!path || !statsAt(path)?.isFile()) throw new Refusal(404, fileNotFound);
  const file = await openDiskFile(path);
  try {
    // Base64 has four signs for each three bytes.
    let rest = Buffer.alloc(0);
    for await (const chunk of file.size > 0 ? file.stream(0, file.size) : []) {
      const bytes = Buffer.concat([rest, chunk]);
      const length = bytes.length - (bytes.length % 3);
      yield bytes.toString("base64", 0, length);
      rest = bytes.subarray(length);
    }
    yield rest.toString("base64");
    return {};
  } finally {
    file.close();
  }
}
