import { action, computed, observableRef } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";

interface DevToolsItem {
  id: string;
  label: string;
  kind: "toggle" | "action";
  active?: boolean;
  hint?: string;
  /** Stands in the place of a switch. */
  status?: string;
}

interface DevToolsPanel<Item extends DevToolsItem> {
  title: string;
  sections: { id: string; title: string; items: Item[] }[];
}

/** The debug actions that a view offers for its tab. */
export type DevToolsContext = DevToolsPanel<DevToolsItem & { onPress?: () => void }>;

/** The same without its callbacks, as the developer panel draws it. */
export type DevToolsContextData = DevToolsPanel<DevToolsItem>;

interface Registration {
  owner: object;
  tabId: string;
  context: DevToolsContext;
}

/** Gives the developer panel the debug actions of the tab that the user looks at. */
export class DevToolsRegistry implements RuntimeModule {
  @observableRef accessor registrations: readonly Registration[] = [];

  constructor(private readonly runtime: AppRuntime) {}

  init() {}

  @action close() {
    this.registrations = [];
  }

  @action register(tabId: string, owner: object, context: DevToolsContext) {
    this.unregister(tabId, owner);
    this.registrations = [...this.registrations, { owner, tabId, context }];
  }

  @action unregister(tabId: string, owner: object) {
    this.registrations = this.registrations.filter(
      (registration) => registration.owner !== owner || registration.tabId !== tabId,
    );
  }

  contextFor(tabId: string | null | undefined): DevToolsContext | null {
    return this.registrations.findLast((entry) => entry.tabId === tabId)?.context ?? null;
  }

  @computed get activeContext(): DevToolsContext | null {
    const { chat, activePane } = this.runtime.panes;
    const candidates = [activePane.activeTab, chat.tab];
    if (chat.focused) candidates.reverse();
    return this.contextFor(candidates[0]?.id) ?? this.contextFor(candidates[1]?.id);
  }

  @computed get activeContextData(): DevToolsContextData | null {
    const context = this.activeContext;
    if (!context) return null;
    const sections = context.sections.map((section) => ({
      ...section,
      items: section.items.map(({ onPress: _, ...item }) => item),
    }));
    return { ...context, sections };
  }

  @computed get hasActiveToggle(): boolean {
    const items = this.activeContext?.sections.flatMap((section) => section.items);
    return items?.some((item) => item.kind === "toggle" && item.active) ?? false;
  }

  press(sectionId: string, itemId: string) {
    const section = this.activeContext?.sections.find(({ id }) => id === sectionId);
    section?.items.find(({ id }) => id === itemId)?.onPress?.();
  }
}
