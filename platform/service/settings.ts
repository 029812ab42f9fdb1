import { attempt } from "#shared/attempt.ts";
import { schemeUrl } from "#shared/url/scheme-url.ts";
import type { IdentityProvider, IdentityProviders, ProviderName } from "./auth/providers.ts";

// Each start reads this before anything else, so it loads none of what serves.

/** Who may reach computers by this service: callers on its machine, nobody, or every member from anywhere. */
const computerAccess = ["local", "off", "anyone"] as const;

export type ComputerAccess = (typeof computerAccess)[number];

/** Whom the service answers: programs of its own user on this machine, or whoever reaches it. */
const people = ["owner", "anyone"] as const;

export type People = (typeof people)[number];

/** What is chosen at the start of the service. */
export interface ServiceSettings {
  /** Where the client's pages come from. They may call the API and receive a provider's answer. */
  pageOrigins: string[];
  /** How long an API token holds. */
  tokenSeconds: number;
  /** How many spaces there may be, of all users together. */
  maxSpaces: number;
  /** Of one file for the drive. */
  maxUploadBytes: number;
  /** Whom the service answers at all. */
  people: People;
  /** Who may reach computers by this service. */
  computers: ComputerAccess;
  providers: IdentityProviders;
  /** Where Postgres clients reach the databases; 0 takes a free one. */
  databasePort: number;
  /** Where programs of this machine reach the service. */
  url: string;
  /** Repositories lie below it. */
  codeHostUrl: string;
  /** An origin of this service that no page of the client has, so frames may show what lies there. */
  originOf(name: string): string;
  /** Where replies find the samples. */
  samplesUrl: string;
  /** How long every answer of sync is held back. */
  syncDelayMs: number;
  /** What answers messages; null when only scripts do. */
  model: ModelSettings | null;
  /** What a company's proxies ask for, as "name:password". Commands of agents find it too, but no model reads it. */
  proxyLogins: string[];
}

export interface ModelSettings {
  /** Of an endpoint that speaks the chat-completions protocol. */
  url: string;
  /** The service alone has it: it stands in no row, log or answer. */
  key: string | null;
  /** The model for "Auto"; without it the first of the endpoint's list. */
  name: string | null;
  /** The model that writes dictations down. */
  transcriptionName: string | null;
  /** How many tokens a model takes whose endpoint does not tell. */
  contextWindow: number | null;
}

export type Environment = Record<string, string | undefined>;

/** Of the pages in the packaged desktop program. */
const desktopOrigin = new URL(schemeUrl("app", "tovane")).origin;

/** Released apps have their addresses below it. A local build names it too. */
export const appDomain = "apps.localhost";

/** Reads the settings of a service that listens on `port`; throws a sentence for a false one. */
export function readSettings(env: Environment, port: number): ServiceSettings {
  // The development server takes the next port.
  const ownOrigins = [port, port + 1].flatMap((number) => [
    `http://127.0.0.1:${number}`,
    `http://localhost:${number}`,
  ]);
  const url = `http://127.0.0.1:${port}`;
  const originOf = (name: string) => `http://${name}.localhost:${port}`;
  const furtherOrigins = readOrigins(env, "SERVICE_PAGE_ORIGINS");
  const computers = readChoice(env, "SERVICE_COMPUTERS", computerAccess, "local");
  const letsOthersIn =
    computers === "anyone" || furtherOrigins.some((origin) => origin.startsWith("https:"));
  return {
    pageOrigins: [...ownOrigins, desktopOrigin, ...furtherOrigins],
    tokenSeconds: readCount(env, "SERVICE_TOKEN_SECONDS") ?? 15 * 60,
    maxSpaces: readCount(env, "SERVICE_MAX_SPACES") ?? Number.POSITIVE_INFINITY,
    maxUploadBytes: (readCount(env, "SERVICE_MAX_UPLOAD_MB") ?? 1000) * 2 ** 20,
    people: readChoice(env, "SERVICE_PEOPLE", people, letsOthersIn ? "anyone" : "owner"),
    computers,
    databasePort: readPort(env, "SERVICE_DATABASE_PORT") ?? 4682,
    providers: standInProviders(url),
    url,
    codeHostUrl: `${url}/git`,
    originOf,
    samplesUrl: `${originOf("samples")}/samples`,
    syncDelayMs: readCount(env, "SERVICE_SYNC_DELAY") ?? 0,
    model: readModel(env),
    proxyLogins: readProxyLogins(env),
  };
}

/** The service's own stand-ins for who vouches for people. */
function standInProviders(serviceUrl: string): IdentityProviders {
  const standIn = (name: ProviderName): IdentityProvider => {
    const issuer = `${serviceUrl}/fake-providers/${name}`;
    return {
      issuer,
      clientId: "tovane-local",
      authorizationUrl: `${issuer}/authorize`,
      tokenUrl: `${issuer}/token`,
      keySetUrl: `${issuer}/keys`,
    };
  };
  // A benchmark runs the service unbuilt, and a start reads its settings so.
  const desktopClientId = import.meta.env?.GOOGLE_OAUTH_CLIENT_ID ?? "";
  return { google: { ...standIn("google"), desktopClientId }, apple: standIn("apple") };
}

function readModel(env: Environment): ModelSettings | null {
  const { MODEL_URL: url, MODEL_KEY: key, MODEL: name, TRANSCRIPTION_MODEL } = env;
  if (!url) return null;
  if (!/^https?:/i.test(url) || !URL.canParse(url)) {
    throw new Error(
      `MODEL_URL is "${url}", which is no address such as http://127.0.0.1:11434/v1.`,
    );
  }
  return {
    url,
    key: key || null,
    name: name || null,
    transcriptionName: TRANSCRIPTION_MODEL || null,
    contextWindow: readCount(env, "MODEL_CONTEXT") || null,
  };
}

/** Each as its address has it, and as it is sent. */
function readProxyLogins(env: Environment): string[] {
  const proxies = Object.keys(env).filter((name) => /^(https?|all)_proxy$/i.test(name));
  return proxies.flatMap((name) => {
    const address = env[name]?.replace(/^\w+:\/\//, "") ?? "";
    const [, login] = /^(.+:.+)@/.exec(address) ?? [];
    return login ? [login, attempt(() => decodeURIComponent(login)) ?? login] : [];
  });
}

export function readPort(env: Environment, name: string): number | null {
  const text = env[name];
  if (!text) return null;
  if (/^\d+$/.test(text) && Number(text) < 65536) return Number(text);
  throw new Error(`${name} is "${text}", which is no port.`);
}

function readCount(env: Environment, name: string): number | null {
  const text = env[name];
  if (!text) return null;
  if (/^\d+$/.test(text)) return Number(text);
  throw new Error(`${name} is "${text}", which is no whole number.`);
}

function readChoice<Choice extends string>(
  env: Environment,
  name: string,
  choices: readonly Choice[],
  usual: Choice,
): Choice {
  const text = env[name];
  const choice = choices.find((known) => known === (text || usual));
  if (choice) return choice;
  throw new Error(`${name} is "${text}", and not one of ${choices.join(", ")}.`);
}

function readOrigins(env: Environment, name: string): string[] {
  const origins = env[name]?.match(/[^\s,]+/g) ?? [];
  const wrong = origins.find((origin) => !/^[a-z][\w+.-]*:\/\/[^/]+$/.test(origin));
  if (wrong) throw new Error(`${name} names "${wrong}", which is no origin.`);
  return origins;
}
