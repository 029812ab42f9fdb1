/*
 * Gives each connector action its button wording. The labels stay untranslated message descriptors
 * until actionLabel translates one, so the wording is looked up at each call and not when the
 * module loads.
 */
import { msg } from "@lingui/core/macro";
import { translate } from "#shared/locale/i18n.ts";
import type { ConnectorAction } from "#shared/runtime/apps/connections/connector-item.ts";

const labels: Record<ConnectorAction, ReturnType<typeof msg>> = {
  coming_soon: msg`Coming soon`,
  connect: msg`Connect account`,
  connect_another: msg`Connect another`,
  connecting: msg`Connecting…`,
  installed: msg`Installed`,
  retry_connect: msg`Try again`,
};

export function actionLabel(action: ConnectorAction): string {
  return translate(labels[action]);
}
