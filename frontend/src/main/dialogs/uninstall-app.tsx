import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { catalogOf } from "#shared/runtime/apps/catalog/app-catalog.ts";
import { ConfirmPrompt } from "../../components/overlay/confirm-prompt.tsx";
import { runtime } from "../../runtime.ts";

export const UninstallApp = observer(function UninstallApp() {
  const catalog = catalogOf(runtime);
  const app = catalog.pendingUninstallApp;
  if (!app) return null;
  return (
    <ConfirmPrompt
      danger
      title={t`Uninstall ${{ name: app.title }}?`}
      description={t`This removes the app and its tools from this space. You can reinstall it anytime from the catalog.`}
      confirmLabel={app.busy ? t`Uninstalling…` : t`Uninstall`}
      loading={app.busy}
      onConfirm={() => void catalog.uninstall(app.catalogId)}
      onCancel={() => runtime.apps.cancelUninstall()}
    />
  );
});
