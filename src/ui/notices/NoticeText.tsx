import { styled } from '@mui/material/styles';
import Tooltip from '@mui/material/Tooltip';
import { type ReactNode, useState } from 'react';

const Lines = styled('span')({
  display: '-webkit-box',
  WebkitBoxOrient: 'vertical',
  overflow: 'hidden',
  overflowWrap: 'anywhere',
  // The accounts of a large family take one line, and leave the other to what they have in common.
  '& > b': {
    display: 'inline-block',
    maxWidth: '100%',
    overflow: 'hidden',
    textOverflow: 'ellipsis',
    whiteSpace: 'nowrap',
    verticalAlign: 'bottom',
  },
});

const isLargerThanItsPlace = (part: Element): boolean =>
  part.scrollHeight > part.clientHeight || part.scrollWidth > part.clientWidth;

/** Ends in an ellipsis where its place has no room for all of it, and then shows whole under the pointer. */
export const NoticeText = ({ children }: { children: ReactNode }) => {
  const [isCut, setIsCut] = useState(false);
  return (
    <Tooltip title={isCut && children} disableInteractive>
      <Lines
        className="noticeText"
        onMouseEnter={({ currentTarget: text }) =>
          setIsCut([text, ...text.children].some(isLargerThanItsPlace))
        }
      >
        {children}
      </Lines>
    </Tooltip>
  );
};
