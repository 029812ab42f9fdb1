import type { BrowserBridge } from "../types/browser-bridge.ts";
import type { EngineTabIdentity } from "../types/browser-engine.ts";
import type { BrowserProcedure, BrowserProcedures } from "../types/browser-procedures.ts";
import type { BrowserCapability } from "./browser-actions.ts";

export interface OperationContext extends EngineTabIdentity {
  signal?: AbortSignal;
  /** How far the site's check of its visitor is; null when there is none. */
  readChallenge?(): string | null;
}

type InputOf<Name extends BrowserProcedure> = BrowserProcedures[Name]["params"] extends {
  input: infer Input;
}
  ? [input: Input]
  : [];

/** Its operations have the names of the control procedures. */
export type EngineFacet<Facet extends string> = {
  [Name in BrowserProcedure as Name extends `browser.engine.${Facet}.${infer Operation}`
    ? Operation
    : never]: (
    context: OperationContext,
    ...input: InputOf<Name>
  ) => Promise<BrowserProcedures[Name]["answer"]>;
};

/** The engine of web pages, as far as this program has one. */
export interface BrowserEngineFacade {
  capabilities: Partial<Record<BrowserCapability, boolean>>;
  lifecycle?: EngineFacet<"lifecycle">;
  navigation?: EngineFacet<"navigation">;
  page?: EngineFacet<"page">;
  capture?: EngineFacet<"capture">;
  observe?: EngineFacet<"observe">;
  host?: EngineFacet<"host">;
  files?: EngineFacet<"files">;
}

type Invoke = BrowserBridge["engineInvoke"];

/** Over the bridge to the shell, for the agent alone. What is given up here ends there too. */
export function createEngineFacade(invoke: Invoke): BrowserEngineFacade {
  const run = async (
    method: string,
    { signal, readChallenge: _, ...identity }: OperationContext,
    input: object = {},
  ) => {
    const cancel = () => {
      invoke("browser.engine.operation.cancel", identity).catch(() => {});
    };
    signal?.throwIfAborted();
    signal?.addEventListener("abort", cancel);
    try {
      return await invoke(method, { ...identity, input, isByAgent: true });
    } finally {
      signal?.removeEventListener("abort", cancel);
    }
  };
  const facet = <Facet extends string>(name: Facet) =>
    new Proxy({} as EngineFacet<Facet>, {
      get: (_, operation) => (context: OperationContext, input?: object) =>
        run(`browser.engine.${name}.${String(operation)}`, context, input),
    });
  return {
    capabilities: {
      lifecycle: true,
      navigation: true,
      page: true,
      capture: true,
      observe: true,
      host: true,
      files: true,
    },
    lifecycle: facet("lifecycle"),
    navigation: facet("navigation"),
    page: facet("page"),
    capture: facet("capture"),
    observe: facet("observe"),
    host: facet("host"),
    files: facet("files"),
  };
}
