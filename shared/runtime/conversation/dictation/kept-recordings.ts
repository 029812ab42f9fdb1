import type { AppRuntime } from "../../app-runtime.ts";
import type { UnsentEntries } from "../../ground/unsent/unsent-entries.ts";
import type { Utterance } from "./utterances.ts";

interface KeptRecording {
  /** The draft that its text belongs to. */
  draft: string;
  /** Earlier versions did not note it. */
  saidAt?: number;
}

/** What is being said, and what has no text yet: it outlasts the page, under an id of its own. */
export class KeptRecordings {
  /** What ends the hold that this page has on each recording that it has begun. */
  private readonly begun = new Map<string, () => void>();
  /** The pieces reach the disk in their order. */
  private writing: Promise<unknown> = Promise.resolve();

  constructor(private readonly runtime: AppRuntime) {}

  /** No other page takes it up before `whileAlone` has ended. */
  begin(id: string, { draft = "", saidAt }: Pick<Utterance, "draft" | "saidAt">) {
    const isOver = new Promise<void>((end) => this.begun.set(id, end));
    void this.lock(id, () => isOver);
    this.entries.put(id, { draft, saidAt });
  }

  add(id: string, piece: Blob) {
    if (!this.begun.has(id)) return;
    const { files } = this.runtime;
    const name = `${id}/${crypto.randomUUID()}`;
    this.writing = this.writing.then(() => files.keepLocalFile(name, piece));
  }

  has(id: string): boolean {
    return this.entries.get(id) !== undefined;
  }

  keptFor(draft: string): (Pick<Utterance, "draft" | "saidAt"> & { recordingId: string })[] {
    return this.entries.ids().flatMap((recordingId) => {
      const kept = this.entries.get(recordingId);
      return kept?.draft === draft ? { recordingId, draft, saidAt: kept.saidAt ?? 0 } : [];
    });
  }

  rename(draft: string, name: string) {
    for (const { recordingId, saidAt } of this.keptFor(draft)) {
      this.entries.put(recordingId, { draft: name, saidAt });
    }
  }

  async read(id: string): Promise<Blob | null> {
    const pieces = (await this.fileIdsOf(id)).map((name) => this.readPiece(name));
    const sounds = (await Promise.all(pieces)).filter((sound) => sound !== null);
    return sounds.length > 0 ? new Blob(sounds, { type: sounds[0]?.type }) : null;
  }

  async remove(id: string): Promise<void> {
    this.letGo(id);
    if (!this.has(id)) return;
    this.entries.remove(id);
    await this.writing;
    for (const name of await this.fileIdsOf(id)) void this.runtime.files.deleteLocalFiles(name);
  }

  /** For one that was removed. Answers its new id, since the old one's sound may still be on its way out. */
  putBack(utterance: Utterance): string {
    const id = crypto.randomUUID();
    this.begin(id, utterance);
    void utterance.sound.then((sound) => {
      if (sound) this.add(id, sound);
      this.letGo(id);
    });
    return id;
  }

  /** The sound stays for the next page, or whoever opens its draft next. */
  letGoOfAll() {
    for (const id of this.begun.keys()) this.letGo(id);
  }

  /** Lets one page at a time have a recording transcribed; false when another one is at it. */
  async whileAlone(id: string, work: () => Promise<void>): Promise<boolean> {
    if (!this.begun.has(id)) return this.lock(id, work);
    await work();
    this.letGo(id);
    return true;
  }

  private letGo(id: string) {
    this.begun.get(id)?.();
    this.begun.delete(id);
  }

  private async lock(id: string, work: () => Promise<void>): Promise<boolean> {
    const locks = globalThis.navigator?.locks;
    if (!locks) return work().then(() => true);
    return locks.request(`tovane recording ${id}`, { ifAvailable: true }, async (lock) => {
      if (lock) await work();
      return lock !== null;
    });
  }

  /** Earlier versions kept each recording as one file. */
  private async fileIdsOf(id: string): Promise<string[]> {
    const names = await this.runtime.files.listLocalFileIds();
    return names.filter((name) => name === id || name.startsWith(`${id}/`));
  }

  private async readPiece(name: string): Promise<Blob | null> {
    const url = await this.runtime.files.loadLocalFile(name);
    if (!url) return null;
    const sound = await (await this.runtime.fetch(url)).blob();
    URL.revokeObjectURL(url);
    return sound;
  }

  private get entries(): UnsentEntries<KeptRecording> {
    return this.runtime.unsent.entriesOf(`${this.runtime.session.user?.id}`, "recordings");
  }
}
