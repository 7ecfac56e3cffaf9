/** The form of ids that the program gives; other ids are built around it. */
export const uuidForm = "[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}";

const uuid = new RegExp(`^${uuidForm}$`);

export function isUuid(value: string): boolean {
  return uuid.test(value);
}
