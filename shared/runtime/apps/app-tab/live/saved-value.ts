import { action, observable, observableRef, runInAction, when } from "mobx";

/** By then a row has what the service was told, even when the page hears of it by sync alone. */
const newsTimeoutMs = 30_000;

/** A value that rows have. What the user makes of it shows at once, and until the rows have that. */
export class SavedValue<Value> {
  @observable accessor isSaving = false;
  @observableRef private accessor expected: { value: Value } | null = null;

  constructor(
    private readonly stored: () => Value,
    /** Of a sample, no row ever tells. */
    private readonly isSample: () => boolean,
  ) {}

  get value(): Value {
    return this.expected ? this.expected.value : this.stored();
  }

  /** Fails as `send` does; the value is the old one again then. */
  async save(value: Value, send: () => Promise<void>): Promise<void> {
    const before = this.stored();
    const expected = { value };
    runInAction(() => {
      this.isSaving = true;
      this.expected = expected;
    });
    const forget = action(() => {
      if (this.expected === expected) this.expected = null;
    });
    try {
      await send();
      if (this.isSample()) return;
      // Any change of the row is news, also somebody else's.
      when(() => this.stored() !== before, forget, { timeout: newsTimeoutMs, onError: forget });
    } catch (error) {
      forget();
      throw error;
    } finally {
      runInAction(() => {
        this.isSaving = false;
      });
    }
  }
}
