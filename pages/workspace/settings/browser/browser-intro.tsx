import { Icon, type IconName } from "../../kit/icons/icon.tsx";

interface BrowserIntroProps {
  title: string;
  points: readonly { icon: IconName; text: string }[];
}

/** What agents can do in a browser, and what stays with the user. */
export function BrowserIntro({ title, points }: BrowserIntroProps) {
  return (
    <div className="browser-intro">
      <h3>{title}</h3>
      <ul className="trust-strip">
        {points.map(({ icon, text }) => (
          <li key={text}>
            <Icon name={icon} />
            {text}
          </li>
        ))}
      </ul>
    </div>
  );
}
