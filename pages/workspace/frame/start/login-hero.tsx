import mark from "../../assets/mark.svg";
import { AgentIcon } from "../../kit/icons/agent-icon.tsx";

/** Lines without words, each as wide as its number says, in percent. */
function Lines({ widths }: { widths: readonly number[] }) {
  return widths.map((width, index) => (
    // oxlint-disable-next-line react/no-array-index-key -- the lines never change
    <i key={index} className="hero-line" style={{ width: `${width}%` }} />
  ));
}

/** A conversation and a piece of code, only hinted at, with the product between them. */
export function LoginHero({ layout }: { layout: string }) {
  return (
    <div className="login-hero" data-layout={layout} aria-hidden="true">
      <div className="hero-wing">
        <div className="hero-message">
          <AgentIcon agent="codex" />
          <Lines widths={[88, 60]} />
        </div>
        <div className="hero-message">
          <span className="google-mark" />
          <Lines widths={[72]} />
        </div>
      </div>
      <img src={mark} width="40" height="40" alt="" draggable="false" />
      <div className="hero-wing">
        <div className="hero-message hero-code">
          <AgentIcon agent="claude" />
          <Lines widths={[56, 78, 64, 40]} />
        </div>
      </div>
    </div>
  );
}
