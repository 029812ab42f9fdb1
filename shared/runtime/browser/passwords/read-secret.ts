import { selectSecret } from "../../../sync/queries/vault.ts";
import type { SecretValues } from "../../../types/secret.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { SecretRecord } from "../../control/vault/secret-record.ts";
import { SecretsApi } from "../../control/vault/secrets-api.ts";

/** Leaves alone what the vault has open. */
export async function readSecret(
  runtime: AppRuntime,
  secretId: string,
): Promise<{ secret: SecretRecord; payload: SecretValues }> {
  const [payload, [row]] = await Promise.all([
    new SecretsApi(runtime).reveal(secretId),
    runtime.db.getAll(...selectSecret(secretId)),
  ]);
  // A secret that has just been made may still be on its way here.
  return { secret: new SecretRecord(row ?? { id: secretId, type: "login" }), payload };
}
