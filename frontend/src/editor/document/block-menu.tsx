import { t } from "@lingui/core/macro";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import styled from "styled-components";
import { translate } from "#shared/locale/i18n.ts";
import { IconButton } from "../../components/button/icon-button.tsx";
import {
  GlassMenu,
  GlassMenuContent,
  GlassMenuItem,
  GlassMenuPortal,
  GlassMenuTrigger,
} from "../../components/menu/glass-menu.tsx";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { BLOCK_TYPES } from "./block-types.ts";
import type { DocumentSession } from "./document-session.ts";

const Place = styled.div`
  position: absolute;
  /* The editor places its text too, and that comes later. */
  z-index: 1;
  left: var(--block-menu-left, 16px);
  transition: top 0.1s;
`;

const Names = styled.span`
  display: flex;
  flex-direction: column;
`;

const Description = styled.span`
  color: var(--text-muted);
`;

/** Offers the kinds of blocks beside an empty line, while the keyboard is in the editor or in the menu. */
export const BlockMenu = observer(function BlockMenu({ session }: { session: DocumentSession }) {
  const { editor, hasFocus } = session;
  const [isOpen, setOpen] = useState(false);
  const wasOpen = useRef(false);
  // At once, and not when the menu has faded: the user types on.
  useEffect(() => {
    if (wasOpen.current && !isOpen) editor.view.focus();
    wasOpen.current = isOpen;
  }, [editor, isOpen]);
  const top = session.emptyLineTop;
  if (top === null || !(hasFocus || isOpen)) return null;

  const label = t`Add block`;
  return (
    <Place style={{ top }}>
      <GlassMenu open={isOpen} onOpenChange={setOpen}>
        <Tooltip content={label} side="left">
          <GlassMenuTrigger asChild>
            <IconButton $variant="plain" $size="sm" aria-label={label}>
              <PlusIcon size={16} />
            </IconButton>
          </GlassMenuTrigger>
        </Tooltip>
        <GlassMenuPortal>
          <GlassMenuContent
            align="start"
            style={{ minWidth: 200 }}
            onCloseAutoFocus={(event) => event.preventDefault()}
          >
            {BLOCK_TYPES.map(({ id, label, description, Icon, apply }) => (
              <GlassMenuItem key={id} onSelect={() => apply(editor.chain()).run()}>
                <Icon size={16} />
                <Names>
                  {translate(label)}
                  <Description>{translate(description)}</Description>
                </Names>
              </GlassMenuItem>
            ))}
          </GlassMenuContent>
        </GlassMenuPortal>
      </GlassMenu>
    </Place>
  );
});
