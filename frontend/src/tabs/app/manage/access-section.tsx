/*
 * Edits where a released app can be reached and whether visitors must sign in. Until the app has
 * an address, a notice takes the place of the controls. The toggle and the address field hand
 * their changes to the live and naming objects, whose saving flags lock them while a save is under
 * way.
 */
import { t } from "@lingui/core/macro";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { observer } from "mobx-react-lite";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import { typedAppSlug } from "#shared/url/app-slug.ts";
import { Toggle } from "../../../components/form/switches.tsx";
import { UrlField } from "../../../components/form/url-field.tsx";
import { Card } from "../../../components/page/card.ts";
import { CardHeaderRow, EmptyNotice } from "./card-parts.tsx";
import { CustomDomainCard } from "./custom-domain-card.tsx";
import { EditedTextCard } from "./edited-text-card.tsx";

/** Where a released app opens, and for whom. */
export const AccessSection = observer(function AccessSection({ app }: { app: OpenApp }) {
  // The domain card shows for a public app, and also for a private one that already has a
  // hostname, so that an existing domain does not drop out of sight.
  const { domain, live, naming } = app;
  if (!naming.hasAddress) {
    return <EmptyNotice text={t`Publish this app to configure its live address and access.`} />;
  }
  return (
    <>
      <AddressEditor app={app} />
      <Card>
        <CardHeaderRow
          icon={<GlobeIcon size={18} />}
          title={t`Public`}
          subtitle={t`Anyone can open the live app without signing in.`}
          actions={
            <Toggle
              aria-label={t`Public`}
              checked={live.isPublic}
              disabled={live.isSavingAccess}
              onChange={() => void live.setPublic(!live.isPublic)}
            />
          }
        />
      </Card>
      {(live.isPublic || domain.hostname) && <CustomDomainCard domain={domain} />}
    </>
  );
});

const AddressEditor = observer(function AddressEditor({ app }: { app: OpenApp }) {
  const { slug, urlParts } = app.naming;
  // Parts that are not there become empty strings, so the field gets text on both sides in any
  // case.
  const [prefix = "", suffix = ""] = urlParts;
  const label = t`App URL`;
  return (
    <EditedTextCard text={slug} label={label} saveLabel={t`Save`}>
      <UrlField
        label={label}
        prefix={prefix}
        value={slug.input}
        suffix={suffix}
        editable={!slug.isSaving}
        format={typedAppSlug}
        onChange={(text) => slug.type(text)}
        onSubmit={() => void slug.save()}
      />
    </EditedTextCard>
  );
});
