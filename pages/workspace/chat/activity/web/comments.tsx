import { decodeEntities } from "@zundra/protocol/html-entities";
import { firstText } from "../../../facts/tools/tool-call.ts";
import { ReadingText } from "../../../kit/reading/reading-text.tsx";
import { recordsIn } from "../media/media-result.ts";
import type { Fields } from "../media/media-result.ts";
import { compactCount } from "../parts/compact-count.ts";
import "./comments.css";

const most = 8;

/** What people say about a page, as far as it has words. */
export const commentsOf = ({ topComments, comments }: Fields): Fields[] =>
  recordsIn(topComments ?? comments)
    .filter(({ content, text }) => typeof (content ?? text) === "string")
    .slice(0, most);

interface CommentsProps {
  comments: readonly Fields[];
  /** Stands before the number of those who like one. */
  mark: string;
}

export function Comments({ comments, mark }: CommentsProps) {
  return (
    <ul className="comments">
      {comments.map(({ author, likes, content, text }, index) => {
        const count = Number(likes) > 0 ? compactCount(likes) : "";
        return (
          // oxlint-disable-next-line react/no-array-index-key -- comments have no other name
          <li key={index}>
            <span className="comment-author">
              <bdi>{firstText([author])}</bdi> {count && `${mark} ${count}`}
            </span>
            <ReadingText text={decodeEntities(firstText([content, text]))} />
          </li>
        );
      })}
    </ul>
  );
}
