import { forUser } from "@zundra/protocol/user-error";
import { assistantErrorText } from "../../facts/errors/assistant-error-text.ts";
import { useTranslation } from "../../store/language.tsx";

/** A dialog then tells a failure as it is: what was typed wrongly, or why something can't be had. */
export function useOwnWords() {
  const { t } = useTranslation();
  return async <Result>(act: () => Promise<Result>): Promise<Result> => {
    try {
      return await act();
    } catch (failure) {
      throw forUser(assistantErrorText(failure, t), failure);
    }
  };
}
