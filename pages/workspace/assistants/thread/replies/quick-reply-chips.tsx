import { useWorkspace } from "../../../store/workspace-context.tsx";

/** Each sends its text at once. What is being written stays. */
export function AssistantQuickReplies({ suggestions }: { suggestions: readonly string[] }) {
  const { store } = useWorkspace();
  if (suggestions.length === 0) return null;
  return (
    <div className="im-quick">
      {suggestions.map((text) => (
        <button
          key={text}
          type="button"
          className="button"
          onClick={() => void store.sending.sendText(text).catch(store.notices.notifyError)}
        >
          {text}
        </button>
      ))}
    </div>
  );
}
