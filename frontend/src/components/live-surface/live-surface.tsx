import { t } from "@lingui/core/macro";
import type { CSSProperties, ReactNode } from "react";
import styled from "styled-components";
import { GUEST_IFRAME_SANDBOX } from "#shared/url/guest-navigation.ts";
import { frameAddress } from "#shared/url/link-checks.ts";
import { onDemand } from "../on-demand.tsx";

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

const FrameViewer = onDemand(
  async () => (await import("./frame-viewer.tsx")).FrameViewer,
  undefined,
  () => <Notice>{t`Loading live session…`}</Notice>,
);

const VncViewer = onDemand(
  async () => (await import("./vnc-viewer.tsx")).VncViewer,
  undefined,
  () => <Notice>{t`Loading VNC viewer…`}</Notice>,
);

interface LiveSurfaceProps {
  url: string;
  protocol?: string | null;
  title: string;
  readonly: boolean;
  toolbar?: ReactNode;
  style?: CSSProperties;
  /** The stream shows. */
  onLoad?(): void;
  /** The viewer has lost its session. A frame cannot tell. */
  onError?(reason: string): void;
}

/** The stream of a live desktop session, in the viewer of its protocol. */
export function LiveSurface({ toolbar, style, ...stream }: LiveSurfaceProps) {
  return (
    <Column style={style}>
      {toolbar && <Toolbar>{toolbar}</Toolbar>}
      <Stream {...stream} />
    </Column>
  );
}

function Stream(props: Omit<LiveSurfaceProps, "toolbar" | "style">) {
  const { url, protocol, title, readonly, onLoad, onError } = props;
  const viewer = { url, readonly, onConnect: onLoad, onError };
  switch (protocol) {
    case "native":
      return <FrameViewer {...viewer} key={url} />;
    case "vnc":
      return <VncViewer {...viewer} key={url} />;
    case "webrtc":
      return <Notice>{t`WebRTC renderer not yet implemented`}</Notice>;
    case "hls":
      return <Notice>{t`HLS renderer not yet implemented`}</Notice>;
  }
  const address = frameAddress(url);
  if (!address) return <Notice>{url}</Notice>;
  return (
    <Frame
      src={address}
      title={title}
      sandbox={GUEST_IFRAME_SANDBOX}
      allow="clipboard-read; clipboard-write"
      $isReadOnly={readonly}
      onLoad={onLoad}
    />
  );
}
