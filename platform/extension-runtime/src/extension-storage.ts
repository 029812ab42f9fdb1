import { mkdir, readFile, rename, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";

type Values = Record<string, unknown>;

export interface StorageChange {
  oldValue?: unknown;
  newValue?: unknown;
}

const areas = ["local", "sync", "session", "managed"] as const;
export type StorageAreaName = (typeof areas)[number];

export const isStorageArea = (name: string): name is StorageAreaName =>
  (areas as readonly string[]).includes(name);

/** As `setAccessLevel` names who may have an area: its worker and pages, or its scripts in sites too. */
const everywhere = "TRUSTED_AND_UNTRUSTED_CONTEXTS";
const accessLevels = ["TRUSTED_CONTEXTS", everywhere];

/** By their files, what is still on its way to the disk. */
const unwritten = new Map<string, Promise<void>>();

/** One file, which is whole at every moment. */
export class StoredValues {
  /** Of an extension that has just ended, and begins anew with these. */
  private readonly former: Promise<void> | undefined;
  private values: Promise<Values> | null = null;
  private writing: Promise<void> = Promise.resolve();
  private nextWrite: Promise<void> | null = null;
  private isCleared = false;

  /** Without a file they are those that are given. */
  constructor(
    private readonly file: string | null,
    private readonly given: Values = {},
  ) {
    this.former = unwritten.get(file ?? "");
  }

  read(): Promise<Values> {
    this.values ??= this.load();
    return this.values;
  }

  /** Resolves once they are on the disk. Changes that come meanwhile are written together. */
  save(): Promise<void> {
    this.nextWrite ??= this.writing
      .catch(() => {})
      .then(async () => {
        this.nextWrite = null;
        this.writing = this.write();
        await this.writing;
      });
    this.noteUnwritten(this.nextWrite);
    return this.nextWrite;
  }

  /** Resolves when nothing is being written any more. What somebody still saves is gone with the extension. */
  async clear(): Promise<void> {
    this.isCleared = true;
    await (this.nextWrite ?? this.writing).catch(() => {});
  }

  private noteUnwritten(write: Promise<void>) {
    const { file } = this;
    if (!file) return;
    unwritten.set(file, write);
    const forget = () => {
      if (unwritten.get(file) === write) unwritten.delete(file);
    };
    write.then(forget, forget);
  }

  private async load(): Promise<Values> {
    await this.former?.catch(() => {});
    const text = this.file && (await readFile(this.file, "utf8").catch(() => null));
    return text ? JSON.parse(text) : this.given;
  }

  private async write() {
    if (!this.file || this.isCleared) return;
    const unfinished = `${this.file}.tmp`;
    await mkdir(join(this.file, ".."), { recursive: true });
    await writeFile(unfinished, JSON.stringify(await this.read()), { flush: true });
    await rename(unfinished, this.file);
  }
}

/** What an extension stores in a partition. */
export class ExtensionStorage {
  /** The runtime's own, such as alarms. */
  readonly kept: StoredValues;
  private readonly stored: Map<StorageAreaName, StoredValues>;

  constructor(
    private readonly folder: string,
    /** They last as long as the program. */
    private readonly sessionValues: Values,
    private readonly onChange: (
      area: StorageAreaName,
      changes: Record<string, StorageChange>,
      isOpenToSites: boolean,
    ) => void,
  ) {
    this.kept = new StoredValues(join(this.folder, "runtime.json"));
    this.stored = this.open();
  }

  async call(
    area: StorageAreaName,
    method: string,
    input: unknown,
    isInSite: boolean,
  ): Promise<unknown> {
    if (method === "setAccessLevel") return this.setAccessLevel(area, input, isInSite);
    if (isInSite && !(await this.isOpenToSites(area))) {
      throw new Error("Access to storage is not allowed from this context.");
    }
    const stored = this.stored.get(area) as StoredValues;
    const values = await stored.read();
    switch (method) {
      case "get":
        return pick(values, input);
      case "getKeys":
        return Object.keys(values);
      case "getBytesInUse":
        return Buffer.byteLength(JSON.stringify(pick(values, input)));
      case "set":
        return this.change(area, stored, input as Values);
      case "remove":
        return this.change(area, stored, emptied([input].flat() as string[]));
      case "clear":
        return this.change(area, stored, emptied(Object.keys(values)));
    }
    throw new Error(`chrome.storage.${area}.${method} is not available`);
  }

  /** For an extension that has ended. Answers the folders that it has removed. */
  async clear(): Promise<string[]> {
    await Promise.all([this.kept, ...this.stored.values()].map((values) => values.clear()));
    return clearStored(this.folder);
  }

  private async isOpenToSites(area: StorageAreaName): Promise<boolean> {
    const levels = (await this.kept.read()).accessLevels as Values | undefined;
    return levels?.[area] === undefined ? area !== "session" : levels[area] === everywhere;
  }

  private async setAccessLevel(area: StorageAreaName, input: unknown, isInSite: boolean) {
    const { accessLevel } = (input ?? {}) as { accessLevel?: string };
    if (isInSite) throw new Error("Context cannot set the storage access level");
    if (!accessLevels.includes(accessLevel ?? "")) throw new Error("Invalid storage access level");
    const kept = await this.kept.read();
    kept.accessLevels = { ...(kept.accessLevels as Values), [area]: accessLevel };
    await this.kept.save();
  }

  private open() {
    return new Map(
      areas.map((area) => {
        if (area === "session") return [area, new StoredValues(null, this.sessionValues)];
        return [
          area,
          new StoredValues(area === "managed" ? null : join(this.folder, `${area}.json`)),
        ];
      }),
    );
  }

  private async change(area: StorageAreaName, stored: StoredValues, input: Values) {
    if (area === "managed") throw new Error("This is a read-only store.");
    const values = await stored.read();
    const changes: Record<string, StorageChange> = {};
    for (const [key, newValue] of Object.entries(input)) {
      const oldValue = values[key];
      if (JSON.stringify(oldValue) === JSON.stringify(newValue)) continue;
      if (newValue === undefined) delete values[key];
      else values[key] = newValue;
      changes[key] = { oldValue, newValue };
    }
    if (Object.keys(changes).length === 0) return;
    await stored.save();
    this.onChange(area, changes, await this.isOpenToSites(area));
  }
}

const emptied = (keys: string[]): Values => Object.fromEntries(keys.map((key) => [key, undefined]));

/** By one key, several, or a record of keys with what stands in for a missing value. */
function pick(values: Values, wanted: unknown): Values {
  if (wanted === null || wanted === undefined) return values;
  const isList = typeof wanted === "string" || Array.isArray(wanted);
  const defaults = isList ? emptied([wanted].flat() as string[]) : (wanted as Values);
  const found = Object.entries(defaults).map(([key, value]) => [
    key,
    Object.hasOwn(values, key) ? values[key] : value,
  ]);
  return Object.fromEntries(found);
}

/** Of an extension that may not run. Answers the folders that it has removed. */
export function clearStored(folder: string): Promise<string[]> {
  return rm(folder, { recursive: true }).then(
    () => [folder],
    () => [],
  );
}
