/**
 * Applications that agents may not see or use until the user says otherwise: they hold passwords.
 */
export const DEFAULT_COMPUTER_BLOCKED_APPS: readonly string[] = [
  "1Password",
  "Apple Passwords",
  "Bitwarden",
  "Proton Pass",
];
