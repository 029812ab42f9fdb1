import type { AppRuntime } from "#shared/runtime/app-runtime.ts";

export interface PreviewSecretRefs {
  refs: Record<string, unknown>;
  error?: string;
}

/** Puts the secrets of a form away, and answers what the form sends in their place. */
export async function requestPreviewSecretRefs(
  { api }: Pick<AppRuntime, "api">,
  secrets: unknown,
): Promise<PreviewSecretRefs> {
  try {
    const response = await api.fetch("/preview/secrets", {
      method: "POST",
      body: JSON.stringify({ secrets }),
      headers: { "Content-Type": "application/json" },
    });
    if (!response.ok) return { refs: {}, error: `vault ${response.status}` };
    return { refs: await response.json() };
  } catch (error) {
    return { refs: {}, error: error instanceof Error ? error.message : "vault failed" };
  }
}
