/** Windows hear of each other late, on a busy machine by a good part of a second. Each stores every 300 ms. */
const keptTexts = 8;

/** The last texts that were stored of an edit, by the ids of their states. What shows has come of all of them. */
export class StoredTexts {
  private readonly texts = new Map<string, string>();
  /** The latest state that what shows has come of; empty for none, whatever lies in the storage. */
  heldId = "";
  /** The latest state that this page has stored. */
  writtenId: string | undefined;

  write(id: string, text: string) {
    this.writtenId = id;
    this.hold(id, text);
  }

  hold(id: string, text: string) {
    this.heldId = id;
    this.add(id, text);
  }

  add(id: string, text: string) {
    this.texts.delete(id);
    this.texts.set(id, text);
    const [oldest] = this.texts.keys();
    if (this.texts.size > keptTexts && oldest !== undefined) this.texts.delete(oldest);
  }

  get(id: string | undefined): string | undefined {
    return id === undefined ? undefined : this.texts.get(id);
  }

  clear() {
    this.heldId = "";
    this.writtenId = undefined;
    this.texts.clear();
  }

  /** The last text that both this page and the writer of `text` have had, who made it from the state `basis`. */
  lastCommon(basis: string | undefined, text: string): string | undefined {
    let common: string | undefined;
    for (const [id, known] of this.texts) {
      // Two windows that merge the same texts store the same under two ids.
      if (id === basis || (common !== undefined && known === text)) common = known;
    }
    return common;
  }
}
