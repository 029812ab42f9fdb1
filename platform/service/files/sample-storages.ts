import { deterministicUuid } from "#shared/sync/deterministic-uuid.ts";
import type { ServiceParts } from "../parts.ts";

const samples: { bucket: string; [column: string]: string }[] = [
  { provider: "s3", bucket: "shop-pictures", prefix: "2026", region: "eu-central-1" },
  { provider: "minio", bucket: "backups", endpoint: "https://storage.example.com" },
];

/** Connects two buckets of others to a space. Nothing is read from them. The same `seed` connects them once. */
export function addSampleStorages(
  { clock, rows }: Pick<ServiceParts, "clock" | "rows">,
  spaceId: string,
  seed: string,
): void {
  samples.forEach((sample, index) => {
    const id = deterministicUuid(seed, sample.bucket);
    if (rows.hasKnown("storages", id)) return;
    const now = clock.now() + index;
    const times = { created_at: now, updated_at: now };
    rows.write("storages", id, { space_id: spaceId, managed: 0, ...sample, ...times });
  });
}
