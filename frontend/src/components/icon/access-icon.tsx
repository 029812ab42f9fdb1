/*
 * Chooses a picture by the kind of access first and by the option's own data second. Computers,
 * skills and browsers return early with a glyph; options of other kinds get a provider's logo or
 * an app's icon.
 */
import { BrainIcon } from "@phosphor-icons/react/Brain";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import type { AccessOption } from "#shared/runtime/conversation/agents/access-options.ts";
import type { AgentAccessKind } from "#shared/runtime/conversation/agents/agent-page.ts";
import { hasProviderLogo, providerLogoDataUrl } from "../catalog/provider-logos.ts";
import { AppIcon } from "./app-icon.tsx";
import { ComputerGlyph } from "./computer-icon.tsx";

interface AccessIconProps {
  kind: AgentAccessKind;
  option: AccessOption;
  size: number;
}

/** Marks what an agent may use. */
export function AccessIcon({ kind, option, size }: AccessIconProps) {
  const { iconName = "", iconUrl, id, label, providerKey } = option;
  if (kind === "computers") return <ComputerGlyph name={iconName} size={size} />;
  if (kind === "skills") return <BrainIcon weight="fill" size={size} />;
  if (kind === "browsers") return <GlobeIcon size={size} />;
  // A provider's logo wins over the option's own `iconUrl`. Without a known logo, `AppIcon` gets
  // the URL together with the id and label, from which it can draw a letter instead.
  if (providerKey && hasProviderLogo(providerKey)) {
    return <img alt="" src={providerLogoDataUrl(providerKey)} width={size} height={size} />;
  }
  return <AppIcon iconUrl={iconUrl} appId={id} appName={label} size={size} />;
}
