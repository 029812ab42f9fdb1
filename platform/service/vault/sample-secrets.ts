import { randomBytes, randomUUID } from "node:crypto";
import type { SecretParts } from "./remove-secrets.ts";
import { Secrets } from "./secrets.ts";

const appOfShop = "recipe-box";

/** A vault to try: a collection, a secret of each form, and any number of keys for APIs. */
export function addSampleSecrets(parts: SecretParts, spaceId: string, apiKeys: number): void {
  const { database } = parts;
  const sql = "SELECT 1 FROM secret_collections WHERE space_id = ? AND name = 'Shop'";
  database.transaction(() => {
    if (database.all(sql, [spaceId]).length === 0) addShop(parts, spaceId);
    addApiKeys(parts, spaceId, apiKeys);
  });
}

function addShop(parts: SecretParts, spaceId: string) {
  const { database, rows } = parts;
  const secrets = new Secrets(parts, spaceId);
  const [app] = database.all("SELECT id FROM apps WHERE slug = ?", [appOfShop]);
  const { id: shop } = secrets.groups.create({ name: "Shop" }, { appId: app?.id as string });
  const [development, production] = ["Development", "Production"].map(
    (name) => secrets.groups.create({ name }, { collectionId: shop }).id,
  ) as [string, string];
  const inShop = (environmentId: string | null) => ({ collectionId: shop, environmentId });
  const outside = { collectionId: null, environmentId: null };

  secrets.create({
    ...outside,
    type: "login",
    bodyMode: "fields",
    name: "Wholesale market",
    payload: {
      url: "https://market.example.com",
      username: "anna@example.com",
      password: "correct horse battery",
      totp_secret: "JBSWY3DPEHPK3PXP",
    },
    fields: [
      { key: "url", source: "payload", type: "url" },
      { key: "username", source: "payload", type: "username" },
      { key: "password", source: "payload", type: "password" },
      { key: "totp_secret", source: "payload", type: "totp-secret" },
    ],
  });
  const orders = secrets.create({
    ...inShop(production),
    type: "string",
    bodyMode: "string",
    name: "Orders",
    payload: { value: "postgres://shop:open-sesame@db.example.com/orders" },
  });
  rows.write("secrets", orders, { service: "database" });
  secrets.create({
    ...inShop(development),
    type: "custom",
    bodyMode: "json",
    name: "Payment settings",
    payload: { account: 4711, keys: { public: "pk_sample", secret: "sk_sample" }, live: false },
  });
  const broken = secrets.create({
    ...inShop(null),
    type: "custom",
    bodyMode: "fields",
    name: "Old import",
    payload: { pin: "2580" },
  });
  rows.write("secrets", broken, { fields: '[{"key":"pin",' });
}

function addApiKeys({ clock, rows, vault }: SecretParts, spaceId: string, count: number) {
  const fields = JSON.stringify([{ key: "api_key", source: "payload", type: "secret" }]);
  const added = Array.from({ length: count }, (_, index) => {
    const id = randomUUID();
    vault.write(id, { api_key: `key_${randomBytes(12).toString("hex")}` });
    return {
      id,
      value_id: id,
      space_id: spaceId,
      type: "api_key",
      body_mode: "fields",
      name: `Service ${index + 1}`,
      fields,
      created_at: clock.now(),
      updated_at: clock.now() - index,
    };
  });
  if (count > 0) rows.insertAll("secrets", added);
}
