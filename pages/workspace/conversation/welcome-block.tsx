import { useTranslation } from "../store/language.tsx";
import { useWorkspaceValue } from "../store/workspace-context.tsx";

/** Greets in an empty chat. */
export function WelcomeBlock() {
  const { t } = useTranslation();
  const module = useWorkspaceValue((snapshot) => snapshot.module);
  return (
    <div id="welcome" className="welcome">
      <h2 id="welcomeTitle">{t(module === "code" ? "shell.codeWelcome" : "shell.workWelcome")}</h2>
    </div>
  );
}
