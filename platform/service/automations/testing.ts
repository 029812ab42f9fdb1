import { randomUUID } from "node:crypto";
import type { SqlRow, SqlValue } from "#shared/sync/engine.ts";
import type { SyncUploadResponse } from "#shared/sync/upload.ts";
import type { TestService } from "../contract.ts";
import { TestThread } from "../conversation/testing.ts";
import { mainThreadId } from "../sync/derived-ids.ts";
import type { TestUser } from "../sync/testing.ts";

export interface TestAutomation {
  id: string;
  /** By its user, unless another one is named. Their device is in step, unless it shows another config. */
  patch(changes: SqlRow, by?: TestUser, shownConfig?: SqlValue): Promise<SyncUploadResponse>;
  remove(): Promise<unknown>;
  row(): SqlRow | undefined;
}

/** Made by the user of a thread, and runs every minute unless told otherwise. */
export async function addAutomation(
  thread: TestThread,
  prompt: string,
  values: SqlRow = {},
  config: object = {},
): Promise<TestAutomation> {
  const id = randomUUID();
  const { user } = thread;
  const data = {
    space_id: user.spaceId,
    user_id: user.userId,
    name: "Check",
    schedule_kind: "cron",
    schedule: "* * * * *",
    schedule_timezone: "UTC",
    enabled: 1,
    config: configOf(prompt, config),
    ...values,
  };
  await user.upload([{ table: "automations", op: "PUT", id, data }]);
  const row = () => thread.service.select("SELECT * FROM automations WHERE id = ?", [id])[0];
  return {
    id,
    patch: (changes, by = user, shownConfig = row()?.config ?? null) => {
      const previous = { config: shownConfig };
      return by.upload([{ table: "automations", op: "PATCH", id, data: changes, previous }]);
    },
    remove: () => user.upload([{ table: "automations", op: "DELETE", id }]),
    row,
  };
}

export function configOf(prompt: string, config: object = {}): string {
  return JSON.stringify({ prompt, mode: "work", files: [], ...config });
}

/** The user's main conversation with the assistant of their space. */
export function mainThreadOf(service: TestService, user: TestUser): TestThread {
  const { spaceId, userId } = user;
  const [assistant] = service.select("SELECT id FROM agents WHERE space_id = ?", [spaceId]);
  return new TestThread(service, user, mainThreadId(spaceId, userId, String(assistant?.id)));
}

/** The prompts that came into a thread, without the marks that say how the agent answers. */
export function promptsIn(thread: TestThread): string[] {
  const messages = thread.messages.filter(({ role }) => role === "user");
  const texts = messages.map((message) => String(thread.segmentsOf(message)[0]?.text));
  return texts.map((text) => text.replace(/^\[mock:.*\] /, ""));
}
