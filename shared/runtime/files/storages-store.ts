import { t } from "@lingui/core/macro";
import { computed } from "mobx";
import { selectStorages } from "../../sync/queries/vault.ts";
import type { AppRuntime } from "../app-runtime.ts";
import { SpaceRows } from "../ground/sync/space-rows.ts";

/** A row of `storages`. */
export type StorageEntry = {
  id: string;
  provider: string;
  bucket: string | null;
  /** A folder in the bucket. */
  prefix: string | null;
  endpoint: string | null;
  region: string | null;
  /** 1 for one that the service provides, 0 for a bucket of the user's. */
  managed: number;
  created_at: number;
};

const providerLabels: Record<string, string> = {
  tigris: "S3",
  s3: "AWS S3",
  r2: "Cloudflare R2",
  gcs: "Google Cloud Storage",
  minio: "MinIO",
};

/** The object storages of the open space. */
export class StoragesStore {
  private readonly rows: SpaceRows<StorageEntry>;

  constructor(private readonly runtime: AppRuntime) {
    this.rows = new SpaceRows(runtime, selectStorages);
  }

  close() {
    this.rows.close();
  }

  @computed get managedStorages(): readonly StorageEntry[] {
    return this.rows.rows.filter(({ managed }) => managed === 1);
  }

  @computed get connectedStorages(): readonly StorageEntry[] {
    return this.rows.rows.filter(({ managed }) => managed !== 1);
  }

  /** The files in the bucket stay. */
  async deleteStorage(storageId: string): Promise<void> {
    try {
      await this.runtime.db.softDelete("storages", "id = ?", [storageId]);
    } catch {
      this.runtime.toast.error(t`The storage could not be disconnected.`);
    }
  }
}

export function storageTitle({ bucket, prefix }: StorageEntry): string {
  return [bucket, prefix].filter(Boolean).join(" / ");
}

export function storageDetails({ provider, region, endpoint }: StorageEntry): string {
  return [providerLabels[provider] ?? provider, region, endpoint].filter(Boolean).join(" · ");
}

/** Makes it with the first view that shows storages. */
export function storagesOf(runtime: AppRuntime): StoragesStore {
  runtime.storages.store ??= new StoragesStore(runtime);
  return runtime.storages.store;
}
