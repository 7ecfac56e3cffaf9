/** Whether a task is done. Agents tick it, not the reader. */
export function TaskCheckbox({ checked }: { checked: boolean }) {
  return (
    <span
      className={checked ? "task-checkbox checked" : "task-checkbox"}
      // oxlint-disable-next-line jsx-a11y/prefer-tag-over-role -- drawn by us, and no file
      role="img"
      aria-label={checked ? "✓" : "○"}
    >
      {checked && "✓"}
    </span>
  );
}
