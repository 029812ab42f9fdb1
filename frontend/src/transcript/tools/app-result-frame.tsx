/*
 * Embeds a page in a sandboxed iframe and lets the page set its own height by message. Until a
 * positive height arrives the box is zero high and transparent, but the iframe is mounted already,
 * since its page has to load before it can report.
 */
import { t } from "@lingui/core/macro";
import { useContext, useEffect, useRef, useState } from "react";
import styled from "styled-components";
import { GUEST_IFRAME_SANDBOX } from "#shared/url/guest-navigation.ts";
import { frameAddress } from "#shared/url/link-checks.ts";
import { ResourceChip } from "../../components/links/resource-chip.tsx";
import { PageServicesContext } from "../../components/page-services.ts";

const mostOfWindow = 0.7;

const Box = styled.div`
  max-height: ${mostOfWindow * 100}vh;
  overflow: hidden;
  border-radius: 6px;
  transition: height 0.28s, opacity 0.2s;

  iframe {
    display: block;
    width: 100%;
    height: 100%;
    border: none;
  }
`;

/** The page in which an app shows its result. It takes room once it has said how much it needs. */
export function AppResultFrame({ url }: { url: string }) {
  const { embeds } = useContext(PageServicesContext) ?? {};
  const frameRef = useRef<HTMLIFrameElement>(null);
  const [height, setHeight] = useState(0);
  useEffect(() => {
    const hear = ({ source, data }: MessageEvent) => {
      const wanted: unknown = data?.__tovane_height;
      // Messages from other windows reach this listener too, so the source has to be this very
      // frame.
      if (source !== frameRef.current?.contentWindow || typeof wanted !== "number") return;
      // In a window 1000 pixels high, a wish for 900 becomes 700. Zero or less keeps the height
      // from before.
      if (wanted > 0) setHeight(Math.min(wanted, Math.floor(innerHeight * mostOfWindow)));
    };
    addEventListener("message", hear);
    return () => removeEventListener("message", hear);
  }, []);

  // An address from a snapshot has passed no store.
  const address = frameAddress(url);
  // Both early returns stand below the hooks, which must run in the same order on each render.
  if (!address) return null;
  if (embeds === "none") return <ResourceChip href={address} />;
  return (
    <Box style={{ height, opacity: height > 0 ? 1 : 0 }}>
      <iframe
        ref={frameRef}
        src={address}
        title={t`App tool result`}
        sandbox={GUEST_IFRAME_SANDBOX}
      />
    </Box>
  );
}
