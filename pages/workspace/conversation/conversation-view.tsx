/** The turns of the open chat. */
export function ConversationView() {
  return <section id="conversation" className="conversation" />;
}
