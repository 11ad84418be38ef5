import { styled } from '@mui/material/styles';
import Tooltip from '@mui/material/Tooltip';
import { type ReactNode, useState } from 'react';

const Lines = styled('span')({
  display: '-webkit-box',
  WebkitBoxOrient: 'vertical',
  overflow: 'hidden',
  overflowWrap: 'anywhere',
});

/** Ends in an ellipsis where its place has no room for all of it, and then shows whole under the pointer. */
export const NoticeText = ({ children }: { children: ReactNode }) => {
  const [isCut, setIsCut] = useState(false);
  return (
    <Tooltip title={isCut && children} disableInteractive>
      <Lines
        className="noticeText"
        onMouseEnter={({ currentTarget: { scrollHeight, clientHeight } }) =>
          setIsCut(scrollHeight > clientHeight)
        }
      >
        {children}
      </Lines>
    </Tooltip>
  );
};
