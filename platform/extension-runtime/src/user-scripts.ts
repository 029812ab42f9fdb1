/*
 * Keeps the scripts that users register with an extension, together with the settings of the
 * worlds they run in. `begin` restores both from storage and applies them; later changes are saved
 * and applied again in one step. Each world id has its own ContentScripts, opened when first
 * needed, and a script goes to the world it names. A world takes its messaging setting only at
 * opening, so a changed setting means closing it.
 */
import type { PageDocument, World } from "../../desktop/contract.ts";
import { ContentScripts } from "./content-scripts.ts";
import type { OpenDocuments } from "./open-documents.ts";
import { asContentScript, type RegisteredScript, RegisteredScripts } from "./registered-scripts.ts";
import type { RunningExtension } from "./running-extension.ts";
import type { FindFault } from "./start-script.ts";

interface WorldProperties {
  worldId?: string;
  messaging?: boolean;
}

/** Opens a world in which `chrome` is there only if its scripts may send messages. */
type OpenWorld = (worldId: string, hasMessages: boolean) => World;

/** `chrome.userScripts`: what the users of an extension have it run. These scripts have worlds of their own. */
export class UserScripts {
  /**
   * Both callbacks look up `this` only when called, as field initialisers may run before the
   * constructor has set the extension.
   */
  private readonly registered = new RegisteredScripts(
    (script) => this.extension.scripts.read(script),
    () => this.save(),
  );
  /**
   * Settings without a worldId share one default key, the same that scripts and `worldFor` fall
   * back to.
   */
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
    this.registered.restore(userScripts as RegisteredScript[]);
    // The settings must be in place before `apply`, which opens worlds and reads them.
    for (const one of userWorlds as WorldProperties[]) this.properties.set(one.worldId ?? "", one);
    await this.apply();
  }

  get inWorlds(): ContentScripts[] {
    return [...this.worlds.values()];
  }

  end() {
    this.registered.end();
    for (const { world } of this.inWorlds) world.close();
  }

  async call(method: string, [input]: unknown[]): Promise<unknown> {
    switch (method) {
      case "getWorldConfigurations":
        return [...this.properties.values()];
      case "configureWorld": {
        const given = input as WorldProperties;
        this.properties.set(given.worldId ?? "", given);
        // Closed before saving, so that the `apply` within `save` opens the world anew with the
        // new setting. A world without scripts stays closed until `worldFor` asks for it.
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
    const answer = await this.registered.call(method, input);
    if (!answer) throw new Error(`chrome.userScripts.${method} is not available`);
    return answer.value;
  }

  async run(document: PageDocument, stage: "begun" | "parsed", tabId?: number) {
    // Worlds take their turn in the order they were opened, each waiting for the one before.
    for (const scripts of this.inWorlds) await scripts.run(document, stage, tabId);
  }

  /**
   * Opens the world if need be, so a single execution works where no script was ever registered.
   */
  worldFor(worldId = ""): World {
    return (this.worlds.get(worldId) ?? this.open(worldId)).world;
  }

  private closeWorld(worldId = "") {
    this.worlds.get(worldId)?.world.close();
    this.worlds.delete(worldId);
  }

  private async save() {
    const { kept } = this.extension.storage;
    // The values read are changed in place and then saved, which leaves whatever else is kept
    // there as it was.
    const values = await kept.read();
    values.userScripts = this.registered.all;
    values.userWorlds = [...this.properties.values()];
    await Promise.all([kept.save(), this.apply()]);
  }

  /** Again when the user has let the extension into other sites. */
  async apply() {
    const { all } = this.registered;
    // Open worlds count as well as those that scripts name. If "a" and "b" are open and the last
    // script of "b" is unregistered, "b" still gets an empty list, which replaces its old one.
    for (const worldId of new Set([...this.worlds.keys(), ...all.map(worldOf)])) {
      const scripts = this.worlds.get(worldId) ?? this.open(worldId);
      await scripts.apply(all.filter((script) => worldOf(script) === worldId).map(asContentScript));
    }
  }

  private open(worldId: string) {
    // Messaging has to be asked for: a world without settings, or with any value but true, has
    // none.
    const hasMessages = this.properties.get(worldId)?.messaging === true;
    const world = this.openWorld(worldId, hasMessages);
    const { extension, documents, findFault } = this;
    const scripts = new ContentScripts(extension, world, documents, findFault, `user ${worldId}`);
    this.worlds.set(worldId, scripts);
    return scripts;
  }
}

const worldOf = ({ worldId = "" }: RegisteredScript) => worldId;
