/** What a row of a computer's tree offers. The model that the row comes from does it. */
export interface RowAction {
  id: string;
  label: string;
  destructive?: boolean;
  disabled?: boolean;
}

/** One line of a computer's tree. */
export interface ComputerTreeRow {
  id: string;
  /** A name that `computerTreeIcon` knows. */
  icon: string;
  label: string;
  sublabel?: string | null;
  tooltip?: string;
  loading?: boolean;
  disabled?: boolean;
  actions: readonly RowAction[];
}
