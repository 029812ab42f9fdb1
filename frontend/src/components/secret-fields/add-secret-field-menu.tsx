/*
 * Draws an "Add field" button whose menu offers the field types that a secret of the given kind
 * can take, with a submenu for each category. The types come from addableFieldTypes, are grouped
 * by the category that vaultFieldType gives them, and end as items whose choice goes to onAdd. No
 * field is made here: the caller gets the bare type and turns it into one, as SecretFieldsEditor
 * does through its draft.
 */
import { msg, t } from "@lingui/core/macro";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { useRef } from "react";
import { grouped } from "#shared/grouped.ts";
import { type MessageDescriptor, translate } from "#shared/locale/i18n.ts";
import {
  type VaultFieldCategory,
  vaultFieldType,
} from "#shared/runtime/control/vault/field-types.ts";
import { addableFieldTypes } from "#shared/runtime/control/vault/secret-kinds.ts";
import type { AutofillFieldType, SecretKind } from "#shared/types/secret.ts";
import { Button } from "../button/button.tsx";
import {
  GlassMenu,
  GlassMenuContent,
  GlassMenuItem,
  GlassMenuPortal,
  GlassMenuSub,
  GlassMenuSubContent,
  GlassMenuSubTrigger,
  GlassMenuTrigger,
} from "../menu/glass-menu.tsx";

/**
 * Record demands an entry for every VaultFieldCategory, so a new category does not compile until
 * it has a heading here. These are descriptors and not text because the object is built once, when
 * the module loads; translate turns them into words while the menu is drawn.
 */
const categoryLabels: Record<VaultFieldCategory, MessageDescriptor> = {
  account: msg`Account`,
  identity: msg`Identity`,
  address: msg({ message: "Address", context: "postal" }),
  payment: msg`Payment`,
  generic: msg`Other`,
};

interface AddSecretFieldMenuProps {
  kind: SecretKind;
  onAdd(type: AutofillFieldType): void;
}

/** Drawn in place, so that it also works in a panel. */
export function AddSecretFieldMenu({ kind, onAdd }: AddSecretFieldMenuProps) {
  const hasAdded = useRef(false);
  // Derived from kind at each drawing and not kept in state, so the menu follows when kind
  // changes.
  const groups = grouped(addableFieldTypes(kind), (type) => vaultFieldType(type).category);
  const add = (type: AutofillFieldType) => {
    hasAdded.current = true;
    onAdd(type);
  };
  return (
    <GlassMenu modal={false} onOpenChange={() => (hasAdded.current = false)}>
      <GlassMenuTrigger asChild>
        <Button left={<PlusIcon size={12} />}>{t`Add field`}</Button>
      </GlassMenuTrigger>
      <GlassMenuPortal>
        <GlassMenuContent
          align="start"
          sideOffset={4}
          collisionPadding={8}
          loop
          // The new field has the keyboard.
          onCloseAutoFocus={(event) => hasAdded.current && event.preventDefault()}
        >
          {[...groups].map(([category, types]) => (
            <GlassMenuSub key={category}>
              <GlassMenuSubTrigger>{translate(categoryLabels[category])}</GlassMenuSubTrigger>
              <GlassMenuPortal>
                <GlassMenuSubContent sideOffset={6} alignOffset={-4} collisionPadding={8} loop>
                  {types.map((type) => (
                    <GlassMenuItem key={type} onSelect={() => add(type)}>
                      {vaultFieldType(type).label}
                    </GlassMenuItem>
                  ))}
                </GlassMenuSubContent>
              </GlassMenuPortal>
            </GlassMenuSub>
          ))}
        </GlassMenuContent>
      </GlassMenuPortal>
    </GlassMenu>
  );
}
