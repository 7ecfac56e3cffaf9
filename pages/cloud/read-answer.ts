import * as z from "zod/mini";

/**
 * A list of the service, which may be newer than this program: what can't be read is left out, and costs
 * nothing else. So nobody may take what is missing for deleted.
 */
export const listOf = <Element extends z.ZodMiniType>(element: Element) =>
  z.pipe(
    z.array(z.unknown()),
    z.transform((list) =>
      list.flatMap((item): z.output<Element>[] => {
        const { success, data } = element.safeParse(item);
        return success ? [data] : [];
      }),
    ),
  );

/** The words of a schema about what is wrong would be taken for words about files and rights. */
export function readAnswer<Schema extends z.ZodMiniType>(
  schema: Schema,
  answer: unknown,
): z.output<Schema> {
  const { success, data, error } = schema.safeParse(answer);
  if (!success) throw new Error("The workspace service gave no readable answer.", { cause: error });
  return data;
}
