/** The figures of one day's MTM that a share caption tells. Money is rupees; a figure may be unknown. */
export interface CaptionFigures {
  current?: number | null;
  high?: number | null;
  low?: number | null;
  /** When the high and the low were reached, in seconds since 1970. */
  highTime?: number | null;
  lowTime?: number | null;
}
