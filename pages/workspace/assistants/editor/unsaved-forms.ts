import type { PersonalBotSettings } from "@zundra/protocol/records/assistants";
import type { AssistantForm } from "./assistant-form.ts";

/** A new assistant as it is asked for. With the same key it is made once, however often one asks. */
export interface Order {
  settings: PersonalBotSettings;
  key: string;
}

interface Unsaved {
  /** What the user has changed in the form, over what the assistant has. */
  changes: Partial<AssistantForm>;
  /** Of a new one that may have been made although no answer came. */
  order?: Order | undefined;
}

/**
 * What was written into an editor that was closed without saving, or whose saving failed: it is there when
 * the editor is opened again. By account and assistant, for as long as the page lives.
 */
const unsaved = new Map<string, Unsaved>();

export function unsavedForm(uid: string | undefined, assistantId: string) {
  const place = `${uid} ${assistantId}`;
  return {
    get: (): Unsaved => unsaved.get(place) ?? { changes: {} },
    change: (patch: Partial<AssistantForm>) =>
      void unsaved.set(place, { changes: { ...unsaved.get(place)?.changes, ...patch } }),
    /** Holds until the form changes. */
    order: (order: Order) => void unsaved.set(place, { changes: {}, ...unsaved.get(place), order }),
    forget: () => void unsaved.delete(place),
  };
}
