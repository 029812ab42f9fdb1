import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import { driveItemId } from "../rows/drive-items.ts";
import { type Prompt, writeFile } from "./script-writer.ts";
import type { ArrangeStep, Script } from "./steps.ts";

const storageName = "Samples";

export function samplesFolderId(spaceId: string): string {
  return driveItemId(spaceId, storageName);
}

export const makeSamplesFolder: ArrangeStep = {
  kind: "arrange",
  arrange: (around) => around.putDriveItem(storageName, "storage"),
};

/** A link of each kind that leads somewhere, and some that must not. */
export function links({ id, threadId, spaceId }: Prompt): Script {
  const folderId = samplesFolderId(spaceId);
  const docs = `tovane://file/${folderId}/docs`;
  const addresses = [
    `${docs}/readme.md#L10-L20`,
    `${docs}/guide.md`,
    `tovane://thread/${threadId}`,
    `tovane://message/${id}`,
    "tovane://settings/profile",
    "tovane://customize/nowhere",
    `tovane://secret/${deterministicUuid(spaceId, "secret")}`,
    "tovane://new?prompt=Hello",
    "tovane://connect/slack-1",
    "tovane://connect/expired-1",
    `${docs}/..%2F..%2Fsecret.md`,
    "https://example.org/",
    "mailto:someone@example.org",
  ];
  const list = addresses.map((address, index) => `${index + 1}. [Link ${index + 1}](${address})`);
  const document = (title: string) => {
    const lines = Array.from({ length: 28 }, (_, index) => `Line ${index + 3}\n`);
    const step = writeFile(`docs/${title.toLowerCase()}.md`, `# ${title}\n\n${lines.join("")}`);
    return { ...step, input: { ...step.input, container_drive_item_id: folderId } };
  };
  const text = `The storage "${storageName}" is ${folderId}.\n\n${list.join("\n")}`;
  return [
    makeSamplesFolder,
    document("Readme"),
    document("Guide"),
    { kind: "text", type: "text", text, wordMs: 0 },
  ];
}
