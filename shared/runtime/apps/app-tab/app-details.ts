/*
 * Reads an app's components and skills from its parsed config, and pairs the first user interface
 * with the runtime row of its preview. Without a config the lists are empty, yet a row can still
 * supply the name.
 */
import { computed } from "mobx";
import { textOf } from "../../../json.ts";
import type { AppComponent } from "./app-config.ts";
import type { AppTabData } from "./app-tab-data.ts";
import type { AppRuntimeRow } from "./preview-intent.ts";

/** What an app is made of. */
export class AppDetails {
  constructor(private readonly data: AppTabData) {}

  get uiAndProcessComponents(): readonly AppComponent[] {
    return this.data.config?.components ?? [];
  }

  get skillComponents(): readonly AppComponent[] {
    return this.data.config?.skills ?? [];
  }

  get hasUiComponent(): boolean {
    return this.uiComponent !== undefined;
  }

  get uiName(): string {
    return this.uiComponent?.name ?? textOf(this.uiRow?.component_name) ?? "";
  }

  /** By which the user interface is tried. */
  @computed get uiRow(): AppRuntimeRow | null {
    // The row named like the configured interface wins, else the first row. With rows "a" and "b"
    // and the interface "b" it is "b"; after a rename to "c" it is "a" until a row "c" comes.
    const rows = this.data.uiPreviewRows;
    const name = this.uiComponent?.name;
    return rows.find(({ component_name }) => component_name === name) ?? rows[0] ?? null;
  }

  private get uiComponent(): AppComponent | undefined {
    return this.uiAndProcessComponents.find(({ type }) => type === "ui");
  }
}
