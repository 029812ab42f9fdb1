import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { PageRequest } from "../../desktop/contract.ts";
import type { RuntimeOptions } from "../contract.ts";
import type { StoredValues } from "./extension-storage.ts";
import { log } from "./logger.ts";
import type { ReadExtension } from "./manifest.ts";
import type { DeclarativeRule, RuleMatcher } from "./rule-matcher.ts";
import type { RunningExtension } from "./running-extension.ts";

interface RuleChanges {
  addRules?: DeclarativeRule[];
  removeRuleIds?: number[];
}

/** By which extensions keep pages of the partition from loading things. */
export class RequestRules {
  private readonly extensions = new Map<string, ExtensionRules>();

  constructor(private readonly setRequestRule: RuntimeOptions["setRequestRule"]) {}

  async add({ id, source, storage }: RunningExtension) {
    const rules = new ExtensionRules(source, storage.kept);
    this.extensions.set(id, rules);
    await rules.begin();
    this.apply();
  }

  remove(extensionId: string) {
    if (this.extensions.delete(extensionId)) this.apply();
  }

  async call({ id }: RunningExtension, method: string, input: unknown): Promise<unknown> {
    const answer = await this.extensions.get(id)?.call(method, input);
    if (method.startsWith("update")) this.apply();
    return answer;
  }

  private apply() {
    const matchers = [...this.extensions.values()].flatMap(({ matcher }) => matcher ?? []);
    const refuses = (request: PageRequest) => matchers.some((one) => one.refuses(request));
    this.setRequestRule(matchers.length ? refuses : null);
  }
}

/** Those in its files, and those that it has set. */
class ExtensionRules {
  /** Null without any. */
  matcher: RuleMatcher | null = null;
  private fixed: DeclarativeRule[] = [];
  /** They outlast the program. */
  private dynamic = new Map<number, DeclarativeRule>();

  constructor(
    private readonly source: ReadExtension,
    private readonly kept: StoredValues,
  ) {}

  async begin() {
    const { requestRules = [] } = await this.kept.read();
    for (const rule of requestRules as DeclarativeRule[]) this.dynamic.set(rule.id, rule);
    this.fixed = (await Promise.all(this.enabledFiles.map(({ path }) => this.read(path)))).flat();
    await this.match();
  }

  async call(method: string, input: unknown): Promise<unknown> {
    switch (method) {
      case "getDynamicRules":
        return [...this.dynamic.values()];
      case "getEnabledRulesets":
        return this.enabledFiles.map(({ id }) => id);
      case "updateDynamicRules": {
        const { addRules = [], removeRuleIds = [] } = (input ?? {}) as RuleChanges;
        for (const id of removeRuleIds) this.dynamic.delete(id);
        for (const rule of addRules) this.dynamic.set(rule.id, rule);
        await this.match();
        (await this.kept.read()).requestRules = [...this.dynamic.values()];
        return this.kept.save();
      }
    }
    throw new Error(`chrome.declarativeNetRequest.${method} is not available`);
  }

  private get enabledFiles() {
    const { rule_resources = [] } = this.source.manifest.declarative_net_request ?? {};
    return rule_resources.filter(({ enabled }) => enabled);
  }

  private async read(path: string): Promise<DeclarativeRule[]> {
    try {
      return JSON.parse(await readFile(join(this.source.folder, path), "utf8"));
    } catch (error) {
      const message = `${path}: ${(error as Error).message}`;
      log({ level: "warn", source: this.source.name, message });
      return [];
    }
  }

  private async match() {
    const list = () => [...this.fixed, ...this.dynamic.values()];
    // Few extensions have any, and what knows whose site is whose is large.
    const { RuleMatcher } = list().length ? await import("./rule-matcher.ts") : {};
    this.matcher = RuleMatcher && list().length ? new RuleMatcher(list()) : null;
  }
}
