import { t } from "@lingui/core/macro";
import { isNetworkError } from "../../../../http/network-error.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { failureText } from "../../../ground/api/failure-text.ts";
import { readJsonResponse } from "../../../ground/api/responses.ts";
import type { ExternalAuthStore } from "./external-auth-store.ts";

/** A credential that the service has made of an installation. */
export interface InstalledCredential {
  id: string;
  name: string;
  metadata?: Record<string, unknown> | null;
}

export interface GithubInstallOptions {
  spaceId: string;
  pollDelayMs?: number;
  maxAttempts?: number;
  /** Hears of them before they are synced. */
  onCredentials?(credentials: readonly InstalledCredential[]): void;
}

export interface GithubInstallResult {
  credentialId: string;
  credentials: readonly InstalledCredential[];
}

/** A request that failed on the network may have met a connection that was just going. */
const RETRY_DELAY_MS = 300;

/** Opens the page on which an account installs our app, and asks the service until it has seen that. */
export async function installGithubApp(
  runtime: AppRuntime,
  externalAuth: ExternalAuthStore,
  { spaceId, pollDelayMs = 2000, maxAttempts = 30, onCredentials }: GithubInstallOptions,
): Promise<GithubInstallResult | null> {
  const title = "GitHub";
  const run = externalAuth.begin({ provider: "github", spaceId, title });
  try {
    const url = await fetchInstallUrl(runtime, spaceId);
    if (!run.isActive()) return null;
    await runtime.windows.openExternalAuthUrlForCurrentScope(url, title);
    run.update({ status: "waiting" });
    for (let attempt = 0; attempt < maxAttempts; attempt++) {
      await wait(pollDelayMs);
      if (!run.isActive()) return null;
      const credentials = await findInstallations(runtime, spaceId);
      const [first] = credentials;
      if (!run.isActive()) return null;
      if (!first) continue;
      onCredentials?.(credentials);
      run.update({ status: "completed", completionCredentialId: first.id });
      return { credentialId: first.id, credentials };
    }
    run.update({
      status: "timed-out",
      error: t`GitHub App installation was not detected. Return to GitHub and finish installing the app.`,
    });
    return null;
  } catch (error) {
    if (!run.isActive()) return null;
    run.update({
      status: "error",
      error: failureText(error) || t`Failed to open GitHub install`,
    });
    throw error;
  }
}

async function fetchInstallUrl({ api }: AppRuntime, spaceId: string): Promise<string> {
  const ask = () => api.rpc.get("/spaces/:spaceId/git/github/install-url", { param: { spaceId } });
  const response = await ask().catch(async (error) => {
    if (!isNetworkError(error)) throw error;
    await wait(RETRY_DELAY_MS);
    return ask();
  });
  return (await readJsonResponse<{ url: string }>(response)).url;
}

/** Installations since the address was asked for. A refusal is no reason to stop waiting. */
async function findInstallations({ api }: AppRuntime, spaceId: string) {
  const response = await api.rpc.post("/spaces/:spaceId/git/github/sync-installations", {
    param: { spaceId },
  });
  if (!response.ok) return [];
  return ((await response.json()) as { credentials?: InstalledCredential[] }).credentials ?? [];
}

function wait(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}
