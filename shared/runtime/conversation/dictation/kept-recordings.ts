import type { AppRuntime } from "../../app-runtime.ts";
import type { UnsentEntries } from "../../ground/unsent/unsent-entries.ts";

interface KeptRecording {
  /** The draft that its text belongs to. */
  draft: string;
}

/** What was said and has no text yet: it outlasts the page, under an id of its own. */
export class KeptRecordings {
  constructor(private readonly runtime: AppRuntime) {}

  /** @param draft the name of a stored draft. */
  async keep(id: string, draft: string, sound: Blob): Promise<void> {
    this.entries.put(id, { draft });
    await this.runtime.files.keepLocalFile(id, sound);
  }

  has(id: string): boolean {
    return this.entries.get(id) !== undefined;
  }

  idsOf(draft: string): string[] {
    return this.entries.ids().filter((id) => this.entries.get(id)?.draft === draft);
  }

  async read(id: string): Promise<Blob | null> {
    const url = await this.runtime.files.loadLocalFile(id);
    if (!url) return null;
    const sound = await (await this.runtime.fetch(url)).blob();
    URL.revokeObjectURL(url);
    return sound;
  }

  remove(id: string) {
    if (!this.has(id)) return;
    this.entries.remove(id);
    void this.runtime.files.deleteLocalFiles(id);
  }

  /** Lets one page at a time have a recording transcribed; false when another one is at it. */
  async whileAlone(id: string, work: () => Promise<void>): Promise<boolean> {
    const locks = globalThis.navigator?.locks;
    if (!locks) return work().then(() => true);
    return locks.request(`tovane recording ${id}`, { ifAvailable: true }, async (lock) => {
      if (lock) await work();
      return lock !== null;
    });
  }

  private get entries(): UnsentEntries<KeptRecording> {
    return this.runtime.unsent.entriesOf(`${this.runtime.session.user?.id}`, "recordings");
  }
}
