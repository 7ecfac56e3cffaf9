import { decodeEntities } from "@zundra/protocol/html-entities";
import { commentsIn, type PostComment } from "@zundra/protocol/tool-finds/pages";
import { ReadingText } from "../../../kit/reading/reading-text.tsx";
import type { Fields } from "../media/media-result.ts";
import { compactCount } from "../parts/compact-count.ts";
import "./comments.css";

const most = 8;

/** What people say about a page, as far as it has words. */
export const commentsOf = (post: Fields): PostComment[] => commentsIn(post).slice(0, most);

interface CommentsProps {
  comments: readonly PostComment[];
  /** Stands before the number of those who like one. */
  mark: string;
}

export function Comments({ comments, mark }: CommentsProps) {
  return (
    <ul className="comments">
      {comments.map(({ author, likes, content }, index) => {
        const count = likes ? compactCount(likes) : "";
        return (
          // oxlint-disable-next-line react/no-array-index-key -- comments have no other name
          <li key={index}>
            <span className="comment-author">
              <bdi>{author}</bdi> {count && `${mark} ${count}`}
            </span>
            <ReadingText text={decodeEntities(content)} />
          </li>
        );
      })}
    </ul>
  );
}
