import { readFileSync, writeFileSync } from "node:fs";
import { attempt } from "#shared/attempt.ts";
import { listOf } from "#shared/json.ts";
import type { AppData } from "../start/app-data.ts";

/** Where the apps and web pages that a user has opened keep their data: for when the account leaves this device. */
export class UserPartitions {
  constructor(private readonly appData: AppData) {}

  note(userId: string, partition: string) {
    const known = this.ofUser(userId);
    if (known.includes(partition)) return;
    const file = this.appData.user.appPartitionsFile({ userId });
    attempt(() => writeFileSync(file, JSON.stringify([...known, partition])));
  }

  ofUser(userId: string): string[] {
    const file = this.appData.user.appPartitionsFile({ userId });
    const partitions = attempt(() => JSON.parse(readFileSync(file, "utf8")));
    return listOf(partitions).map(String);
  }
}
