import { useWorkspace } from "../../../store/workspace-context.tsx";
import { BrowserHandoverCard } from "./browser-handover-card.tsx";
import { ComputerHandoverCard } from "./computer-handover-card.tsx";
import { useHandoverNews } from "./use-handover-news.ts";

/** What agents of the open chat have left to the user, in the tray on which the composer lies. */
export function HandoverCards() {
  const { snapshot } = useWorkspace();
  const { browserHandovers, computerHandovers, selected } = snapshot;
  const isOpen = ({ chatId, resolved }: { chatId: string; resolved?: string | undefined }) =>
    chatId === selected && !resolved;
  const pages = browserHandovers.filter(isOpen);
  const programs = computerHandovers.filter(isOpen);
  useHandoverNews(pages.length + programs.length > 0);
  return (
    <>
      {pages.map((card) => (
        <BrowserHandoverCard key={card.id} card={card} />
      ))}
      {programs.map((card) => (
        <ComputerHandoverCard key={card.id} card={card} />
      ))}
    </>
  );
}
