import { t } from "@lingui/core/macro";
import type { CSSProperties, ReactNode } from "react";
import styled from "styled-components";
import { frameAddress } from "#shared/url/link-checks.ts";

const Column = styled.div`
  display: flex;
  flex-direction: column;
  width: 100%;
  height: 100%;
  background: var(--tovane-shell-surface-bg);
`;

const Toolbar = styled.div`
  flex: none;
`;

const Frame = styled.iframe<{ $isReadOnly: boolean }>`
  flex: 1;
  width: 100%;
  min-height: 0;
  border: 0;
  pointer-events: ${({ $isReadOnly }) => ($isReadOnly ? "none" : "auto")};
`;

const Notice = styled.div`
  margin: auto;
  padding: 16px;
  color: var(--text-muted);
  font-size: 14px;
  text-align: center;
  overflow-wrap: anywhere;
`;

/** For the protocols that have no viewer so far. */
const notices = new Map([
  ["vnc", () => t`Loading VNC viewer…`],
  ["native", () => t`Loading live session…`],
  ["webrtc", () => t`WebRTC renderer not yet implemented`],
  ["hls", () => t`HLS renderer not yet implemented`],
]);

interface LiveSurfaceProps {
  url: string;
  protocol?: string | null;
  title: string;
  readonly: boolean;
  toolbar?: ReactNode;
  style?: CSSProperties;
  onLoad?: () => void;
  /** The viewer has lost its session. A frame cannot tell. */
  onError?: () => void;
}

/** The stream of a live desktop session, in the viewer of its protocol. */
export function LiveSurface(props: LiveSurfaceProps) {
  const { url, protocol, title, readonly, toolbar, style, onLoad } = props;
  const address = frameAddress(url);
  const notice = notices.get(protocol ?? "iframe")?.();
  return (
    <Column style={style}>
      {toolbar && <Toolbar>{toolbar}</Toolbar>}
      {!notice && address ? (
        <Frame
          src={address}
          title={title}
          sandbox="allow-scripts allow-same-origin allow-forms allow-popups allow-popups-to-escape-sandbox"
          allow="clipboard-read; clipboard-write"
          $isReadOnly={readonly}
          onLoad={onLoad}
        />
      ) : (
        <Notice>{notice ?? url}</Notice>
      )}
    </Column>
  );
}
