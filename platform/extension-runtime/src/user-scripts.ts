import type { PageDocument, World } from "../../desktop/contract.ts";
import { ContentScripts } from "./content-scripts.ts";
import type { OpenDocuments } from "./open-documents.ts";
import { asContentScript, changeRegistered, type RegisteredScript } from "./registered-scripts.ts";
import type { RunningExtension } from "./running-extension.ts";
import type { FindFault } from "./start-script.ts";

interface WorldProperties {
  worldId?: string;
  messaging?: boolean;
}

/** Opens a world in which `chrome` is there only if its scripts may send messages. */
type OpenWorld = (worldId: string, hasMessages: boolean) => Promise<World>;

/** `chrome.userScripts`: what the users of an extension have it run. These scripts have worlds of their own. */
export class UserScripts {
  private readonly scripts = new Map<string, RegisteredScript>();
  private readonly properties = new Map<string, WorldProperties>();
  private readonly worlds = new Map<string, ContentScripts>();

  constructor(
    private readonly extension: RunningExtension,
    private readonly documents: OpenDocuments,
    private readonly findFault: FindFault,
    private readonly openWorld: OpenWorld,
  ) {}

  async begin() {
    const { userScripts = [], userWorlds = [] } = await this.extension.storage.kept.read();
    for (const script of userScripts as RegisteredScript[]) this.scripts.set(script.id, script);
    for (const one of userWorlds as WorldProperties[]) this.properties.set(one.worldId ?? "", one);
    await this.apply();
  }

  end() {
    for (const { world } of this.worlds.values()) world.close();
  }

  async call(method: string, [input]: unknown[]): Promise<unknown> {
    switch (method) {
      case "getWorldConfigurations":
        return [...this.properties.values()];
      case "configureWorld": {
        const given = input as WorldProperties;
        this.properties.set(given.worldId ?? "", given);
        this.closeWorld(given.worldId);
        return this.save();
      }
      case "resetWorldConfiguration": {
        const worldId = (input as string | undefined) ?? "";
        this.properties.delete(worldId);
        this.closeWorld(worldId);
        return this.save();
      }
    }
    const { read } = this.extension.scripts;
    const changed = await changeRegistered(this.scripts, method, input, read);
    if (!changed) throw new Error(`chrome.userScripts.${method} is not available`);
    if (changed.value) return changed.value;
    return this.save();
  }

  async run(document: PageDocument, stage: "begun" | "parsed", tabId?: number) {
    for (const scripts of this.worlds.values()) await scripts.run(document, stage, tabId);
  }

  async worldFor(worldId = ""): Promise<World> {
    return (this.worlds.get(worldId) ?? (await this.open(worldId))).world;
  }

  private closeWorld(worldId = "") {
    this.worlds.get(worldId)?.world.close();
    this.worlds.delete(worldId);
  }

  private async save() {
    const { kept } = this.extension.storage;
    const values = await kept.read();
    values.userScripts = [...this.scripts.values()];
    values.userWorlds = [...this.properties.values()];
    await Promise.all([kept.save(), this.apply()]);
  }

  /** Again when the user has let the extension into other sites. */
  async apply() {
    const all = [...this.scripts.values()];
    for (const worldId of new Set([...this.worlds.keys(), ...all.map(worldOf)])) {
      const scripts = this.worlds.get(worldId) ?? (await this.open(worldId));
      await scripts.apply(all.filter((script) => worldOf(script) === worldId).map(asContentScript));
    }
  }

  private async open(worldId: string) {
    const hasMessages = this.properties.get(worldId)?.messaging === true;
    const world = await this.openWorld(worldId, hasMessages);
    const { extension, documents, findFault } = this;
    const scripts = new ContentScripts(extension, world, documents, findFault, `user ${worldId}`);
    this.worlds.set(worldId, scripts);
    return scripts;
  }
}

const worldOf = ({ worldId = "" }: RegisteredScript) => worldId;
