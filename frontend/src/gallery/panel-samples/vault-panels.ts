/*
 * Pairs the vault dialogs with sample props, all drawn from one small set of collections and
 * environments. The same places serve adding, moving and editing, so the ids in the states have to
 * exist in vaultPlaces.
 */
import { secretTemplates } from "#shared/runtime/control/vault/secret-kinds.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import type { VaultAddSecret } from "../../overlay/vault/vault-add-secret.tsx";
import type { VaultCollection, VaultEnvironment } from "../../overlay/vault/vault-group.tsx";
import type { VaultMoveSecret } from "../../overlay/vault/vault-move-secret.tsx";
import { panelSample } from "./panel-sample.ts";

/**
 * An environment belongs to a collection through collectionId. Both belong to shop, which leaves
 * mail as a collection without environments.
 */
export const vaultPlaces = {
  collections: [
    { id: "shop", name: "Shop", slug: "shop" },
    { id: "mail", name: "Mail", slug: "mail" },
  ],
  environments: [
    { id: "dev", name: "Development", slug: "development", collectionId: "shop" },
    { id: "prod", name: "Production", slug: "production", collectionId: "shop" },
  ],
};

const error = "The service can't be reached.";

/**
 * The edit states pick their entry by position: collections[0] is Shop and environments[0] is
 * Development, so reordering vaultPlaces changes what they show. The templates are built once,
 * when this module loads.
 */
export const vaultPanels = {
  [PanelContentKey.VaultAddSecret]: panelSample<typeof VaultAddSecret>(
    { kind: "modal", maxWidth: 480 },
    { empty: { ...vaultPlaces, templates: secretTemplates() } },
  ),
  [PanelContentKey.VaultMoveSecret]: panelSample<typeof VaultMoveSecret>(
    { kind: "modal", maxWidth: 420 },
    {
      "from an environment": {
        ...vaultPlaces,
        secretName: "Database",
        currentCollectionId: "shop",
        currentEnvironmentId: "dev",
      },
    },
  ),
  [PanelContentKey.VaultCollection]: panelSample<typeof VaultCollection>(
    { kind: "modal", maxWidth: 380 },
    {
      new: { mode: "create" },
      refused: { mode: "edit", initial: vaultPlaces.collections[0], error },
    },
  ),
  [PanelContentKey.VaultEnvironment]: panelSample<typeof VaultEnvironment>(
    { kind: "modal", maxWidth: 380 },
    {
      new: { mode: "create" },
      busy: { mode: "edit", initial: vaultPlaces.environments[0], submitting: true },
    },
  ),
};
