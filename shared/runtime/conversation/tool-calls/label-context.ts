import type { NameLookup, ToolLabelContext } from "../../../tools/label-text.ts";
import type { AppRuntime } from "../../app-runtime.ts";

/** Every name is looked up when it is asked for, so a label follows only the names that it shows. */
export function spaceLabelContext(runtime: AppRuntime): ToolLabelContext {
  const computerLabels = lookup(() => runtime.computerSettings.computerLabelMap);
  return {
    containerNames: lookup(() => runtime.drive.data.driveItemNameMap),
    skillNames: lookup(() => runtime.drive.data.skillNameMap),
    databaseNames: lookup(() => runtime.databases.databaseNameMap),
    automationNames: lookup(() => runtime.automations.automationNameMap),
    computerLabels,
    get currentDeviceLabel() {
      const { deviceComputerId } = runtime.computer;
      return deviceComputerId ? computerLabels.get(deviceComputerId) : undefined;
    },
  };
}

type NameSource = () => { get(id: string): string | null | undefined } | undefined;

/** Asks one source after the other. */
export function lookup(...sources: (NameSource | undefined)[]): NameLookup {
  return {
    get: (id) =>
      sources.reduce<string | undefined>(
        (name, source) => name || source?.()?.get(id) || undefined,
        undefined,
      ),
  };
}
