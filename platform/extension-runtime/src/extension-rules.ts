/*
 * Holds the request rules of one extension and builds from them the matcher that requests are held
 * against. The rules come from three places: files named in the manifest, a dynamic set that is
 * stored, and a session set that lives only in memory. `begin` restores what was stored, and after
 * it `call` answers the extension's `declarativeNetRequest` methods. A change goes through
 * `match`, which builds a new matcher from all three; changes to the dynamic rules or to the
 * choice of files are then saved.
 */
import type { RuntimeTabs } from "../contract.ts";
import { type DeclarativeRule, faultOf, isRegex } from "./declarative-rule.ts";
import { log } from "./logger.ts";
import { readPackaged } from "./packaged-file.ts";
import type { RuleMatcher, RuleOwnerInfo } from "./rule-matcher.ts";
import type { RunningExtension } from "./running-extension.ts";

/** As many as Chrome lets an extension have that is alone. */
const mostFileRules = 330_000;

type Rules = Map<number, DeclarativeRule>;

interface RuleChanges {
  addRules?: DeclarativeRule[];
  removeRuleIds?: number[];
}

/** What an extension has made of the rule files in its manifest. Another version begins anew. */
interface KeptFiles {
  /**
   * Compared with the manifest's version in `begin`. If they differ, the stored choice is left
   * aside and the manifest's defaults stand.
   */
  version: string;
  enabled: string[];
  /**
   * By ruleset id, the ids of single rules that are off though their file may be enabled.
   */
  disabledRules: Record<string, number[]>;
}

/** The request rules of an extension: those in its files, and those that it has set. */
export class ExtensionRules {
  /** Null without any. */
  matcher: RuleMatcher | null = null;
  /** They outlast the program. */
  private dynamic: Rules = new Map();
  private session: Rules = new Map();
  private files: KeptFiles;
  /**
   * By path, the rules of files already parsed, so that a rebuild needn't read them again. A file
   * that failed stays here as an empty list and isn't tried again.
   */
  private readonly read = new Map<string, DeclarativeRule[]>();
  private readonly owner: RuleOwnerInfo;

  constructor(
    private readonly extension: RunningExtension,
    tabs: RuntimeTabs,
  ) {
    const tabIdOf = (page: Parameters<RuntimeTabs["of"]>[0]) => tabs.of(page)?.id ?? -1;
    // For these the permission is enough on a site that isn't closed to the extension. Other
    // actions, such as a redirect, need the right to read the address in that tab.
    const needsNoSite = ["block", "allow", "allowAllRequests", "upgradeScheme"];
    this.owner = {
      baseUrl: extension.baseUrl,
      tabIdOf,
      mayAct: (action, url, page) =>
        (needsNoSite.includes(action) &&
          extension.has("declarativeNetRequest") &&
          !extension.sites.isClosed(url)) ||
        extension.mayRead(url, tabIdOf(page)),
    };
    const enabled = this.declared.filter((file) => file.enabled).map(({ id }) => id);
    const { version } = extension.source.manifest;
    this.files = { version, enabled, disabledRules: {} };
  }

  async begin() {
    const { requestRules = [], ruleFiles } = await this.extension.storage.kept.read();
    for (const rule of requestRules as DeclarativeRule[]) this.dynamic.set(rule.id, rule);
    const files = ruleFiles as KeptFiles | undefined;
    if (files?.version === this.files.version) this.files = files;
    await this.match();
  }

  async call(method: string, input: unknown): Promise<unknown> {
    switch (method) {
      case "getDynamicRules":
        return chosen(this.dynamic, input);
      case "getSessionRules":
        return chosen(this.session, input);
      case "updateDynamicRules":
        this.dynamic = this.changed(this.dynamic, input);
        await this.match();
        // The matcher is rebuilt before this, so new rules hold while the file is still being
        // written. They are stored as a list, since a Map would become `{}` in JSON.
        return this.keep("requestRules", [...this.dynamic.values()]);
      case "updateSessionRules":
        this.session = this.changed(this.session, input);
        return this.match();
      case "getEnabledRulesets":
        return this.files.enabled;
      case "updateEnabledRulesets":
        return this.switchFiles(input as { enableRulesetIds?: string[] });
      case "getDisabledRuleIds":
        return this.files.disabledRules[this.nameOf(input)] ?? [];
      case "updateStaticRules":
        return this.switchRules(input as { enableRuleIds?: number[] });
      case "getAvailableStaticRuleCount":
        // If the enabled files give 1,000 rules, 329,000 are left. Rules switched off one by one
        // don't count, as `fileRules` leaves them out.
        return Math.max(0, mostFileRules - (await this.fileRules()).length);
      case "isRegexSupported": {
        const isSupported = isRegex(String((input as { regex?: string } | undefined)?.regex));
        return isSupported ? { isSupported } : { isSupported, reason: "syntaxError" };
      }
      // Badges are not drawn.
      case "setExtensionActionOptions":
        return undefined;
    }
    throw new Error(`chrome.declarativeNetRequest.${method} is not available`);
  }

  /**
   * Works on a copy. Removal comes first, so removing 1 and adding a new 1 in the same call
   * replaces that rule. Of two added rules with the same id the later one stays.
   */
  private changed(rules: Rules, input: unknown): Rules {
    const { addRules = [], removeRuleIds = [] } = (input ?? {}) as RuleChanges;
    // Called for its warning alone: faulty rules still enter the map and can be asked for, but
    // `match` passes them over.
    this.ableOf(addRules, "updated rules");
    const result = new Map(rules);
    for (const id of removeRuleIds) result.delete(id);
    for (const rule of addRules) result.set(rule.id, rule);
    return result;
  }

  private get declared() {
    return this.extension.source.manifest.declarative_net_request?.rule_resources ?? [];
  }

  private async switchFiles({
    enableRulesetIds = [],
    disableRulesetIds = [],
  }: {
    enableRulesetIds?: string[];
    disableRulesetIds?: string[];
  } = {}) {
    // Checks the ids before anything changes, so an unknown one throws and leaves the choice as it
    // was.
    for (const rulesetId of [...enableRulesetIds, ...disableRulesetIds]) this.nameOf({ rulesetId });
    // Disabling goes first, so an id in both lists ends up enabled. With a and b enabled,
    // disabling a and enabling b and c gives b and c.
    const left = this.files.enabled.filter((id) => !disableRulesetIds.includes(id));
    this.files.enabled = [...new Set([...left, ...enableRulesetIds])];
    await this.match();
    await this.keep("ruleFiles", this.files);
  }

  private async switchRules({
    enableRuleIds = [],
    disableRuleIds = [],
    ...input
  }: {
    enableRuleIds?: number[];
    disableRuleIds?: number[];
  } = {}) {
    const name = this.nameOf(input);
    const { disabledRules } = this.files;
    // Here enabling goes first, so an id in both lists ends up disabled. With 1 and 2 off,
    // enabling 1 and disabling 3 leaves 2 and 3 off.
    const left = (disabledRules[name] ?? []).filter((id) => !enableRuleIds.includes(id));
    disabledRules[name] = [...new Set([...left, ...disableRuleIds])];
    await this.match();
    await this.keep("ruleFiles", this.files);
  }

  private nameOf(input: unknown): string {
    const { rulesetId = "" } = (input ?? {}) as { rulesetId?: string };
    if (this.declared.some(({ id }) => id === rulesetId)) return rulesetId;
    throw new Error(`Invalid ruleset id: ${rulesetId}.`);
  }

  private async keep(name: string, value: unknown) {
    const { kept } = this.extension.storage;
    // `read` hands out the same object that `save` writes, so setting one name on it leaves the
    // other stored values in place.
    (await kept.read())[name] = value;
    await kept.save();
  }

  private async fileRules(): Promise<DeclarativeRule[]> {
    const { enabled, disabledRules } = this.files;
    const files = this.declared.filter(({ id }) => enabled.includes(id));
    const rules = files.map(async ({ id, path }) => {
      const disabled = new Set(disabledRules[id]);
      return (await this.readFile(path)).filter((rule) => !disabled.has(rule.id));
    });
    return (await Promise.all(rules)).flat();
  }

  private async readFile(path: string): Promise<DeclarativeRule[]> {
    const known = this.read.get(path);
    if (known) return known;
    let rules: DeclarativeRule[] = [];
    // Text that can't be read, parsed or gone through as a list ends in a warning and costs only
    // this file's rules.
    try {
      const text = String(await readPackaged(this.extension.source.folder, path));
      rules = this.ableOf(JSON.parse(text), path);
    } catch (error) {
      this.warn(`${path}: ${(error as Error).message}`);
    }
    this.read.set(path, rules);
    return rules;
  }

  /** The log names those that can't hold, which costs none of the others. */
  private ableOf(rules: DeclarativeRule[], place: string): DeclarativeRule[] {
    // A fault stands at the index of its rule, by which the sound ones are picked below. Three
    // faulty rules give one warning, with the first fault and "2 more".
    const faults = rules.map(faultOf);
    const [first, ...others] = faults.filter((fault) => fault !== null);
    const more = others.length ? `, and ${others.length} more can't hold` : "";
    if (first) this.warn(`${place}: ${first}${more}`);
    return rules.filter((_, index) => !faults[index]);
  }

  private warn(message: string) {
    log({ level: "warn", source: this.extension.source.name, message });
  }

  private async match() {
    const list = async () => [
      ...(await this.fileRules()),
      ...[...this.dynamic.values(), ...this.session.values()].filter((rule) => !faultOf(rule)),
    ];
    // Few extensions have any, and what knows whose site is whose is large.
    const { RuleMatcher } = (await list()).length ? await import("./rule-matcher.ts") : {};
    // Listed again because rules may have changed during the import. The first list only decides
    // whether the module is needed.
    const rules = await list();
    this.matcher = RuleMatcher && rules.length ? new RuleMatcher(rules, this.owner) : null;
  }
}

/**
 * Without `ruleIds` this gives all the rules, and with an empty list none.
 */
function chosen(rules: Rules, input: unknown): DeclarativeRule[] {
  const { ruleIds } = (input ?? {}) as { ruleIds?: number[] };
  return [...rules.values()].filter(({ id }) => !ruleIds || ruleIds.includes(id));
}
