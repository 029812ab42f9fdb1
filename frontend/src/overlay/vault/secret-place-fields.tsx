import { t } from "@lingui/core/macro";
import { useState } from "react";
import type { SecretScope } from "#shared/types/secret.ts";
import { FieldCaption, FieldGroup } from "../../components/form/field-parts.tsx";
import { Select } from "../../components/select/select.tsx";
import type { VaultCollectionOption, VaultPlaces } from "./vault-dialog-types.ts";

/** The place that is chosen, as far as it is still there: somebody else may delete a collection meanwhile. */
export function useSecretPlace({ collections, environments }: VaultPlaces, initial: SecretScope) {
  const [chosen, choose] = useState(initial);
  const idIn = (groups: readonly VaultCollectionOption[], id: string | null) =>
    groups.some((group) => group.id === id) ? id : null;
  const collectionId = idIn(collections, chosen.collectionId);
  const environmentId = collectionId && idIn(environments, chosen.environmentId);
  return [{ collectionId, environmentId }, choose] as const;
}

interface SecretPlaceFieldsProps extends VaultPlaces {
  place: SecretScope;
  /** Names the place outside every collection. */
  outside: string;
  onChange(place: SecretScope): void;
}

/** The collection of a secret, and the environment in it. */
export function SecretPlaceFields(props: SecretPlaceFieldsProps) {
  const { collections, environments, outside, onChange } = props;
  const { collectionId, environmentId } = props.place;
  return (
    <>
      <GroupSelect
        label={t`Collection`}
        none={outside}
        groups={collections}
        value={collectionId}
        onChange={(id) => onChange({ collectionId: id, environmentId: null })}
      />
      {collectionId && (
        <GroupSelect
          label={t`Environment`}
          none={t`No environment`}
          groups={environments.filter((environment) => environment.collectionId === collectionId)}
          value={environmentId}
          onChange={(id) => onChange({ collectionId, environmentId: id })}
        />
      )}
    </>
  );
}

interface GroupSelectProps {
  label: string;
  none: string;
  groups: readonly VaultCollectionOption[];
  value: string | null;
  onChange(id: string | null): void;
}

function GroupSelect({ label, none, groups, value, onChange }: GroupSelectProps) {
  const options = groups.map(({ id, name, slug }) => ({ value: id, label: name, subtitle: slug }));
  return (
    <FieldGroup>
      <FieldCaption>{label}</FieldCaption>
      <Select
        aria-label={label}
        placeholder={none}
        options={[{ value: "", label: none }, ...options]}
        value={value ?? ""}
        onChange={(id) => onChange(id || null)}
      />
    </FieldGroup>
  );
}
