/** Whether a task is done. Agents tick it, not the reader. */
export function TaskCheckbox({ checked }: { checked: boolean }) {
  return (
    <span
      className={checked ? "task-checkbox checked" : "task-checkbox"}
      role="img"
      aria-label={checked ? "✓" : "○"}
    >
      {checked && "✓"}
    </span>
  );
}
