import { useInstrumentStoreContext, usePositionStories } from '../../model/page';

/** What an empty grid says. Until its positions have been read an account may hold any. */
export const NoPositions = () => {
  const { positionBroker } = useInstrumentStoreContext();
  const { data: story } = usePositionStories(positionBroker.id);
  return story ? 'No positions' : 'The positions have not been read yet';
};
