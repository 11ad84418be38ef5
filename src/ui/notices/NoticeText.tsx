import { styled } from '@mui/material/styles';
import Tooltip from '@mui/material/Tooltip';
import { type ReactNode, useState } from 'react';

const Lines = styled('span')({
  display: '-webkit-box',
  WebkitBoxOrient: 'vertical',
  overflow: 'hidden',
  overflowWrap: 'anywhere',
  // The names of the accounts take one line at most, however many there are, and leave the other one to the text.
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

/** The text of a notice. Where it does not fit, it ends in an ellipsis, and shows whole under the pointer. */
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
