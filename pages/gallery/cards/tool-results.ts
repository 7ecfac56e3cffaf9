import type { CardItem } from "../../workspace/chat/activity/card-call.ts";

const files = import.meta.glob<Record<string, CardItem>>(
  "../../../tests/doubles/tool-results/*.json",
  { eager: true, import: "default" },
);

/** What our own tools really answer, in all the states that are recorded. */
export const toolResults: Record<string, readonly CardItem[]> = Object.fromEntries(
  Object.entries(files).map(([path, items]) => {
    const tool = path.split("/").at(-1)?.replace(".json", "") ?? "";
    const named = Object.entries(items).map(([state, item]) => ({
      ...item,
      id: `${tool}-${state}`,
    }));
    return [tool, named];
  }),
);
