/*
 * Feeds blocks of zeros to a slicer and compares the pieces that come out, each written as a short
 * text. Only the lengths of the blocks matter, since cutting never looks at their content. The
 * slicer counts bytes across blocks, so the order of the calls decides where a piece begins.
 */
import { expect, test } from 'vitest';
import { makeFileStream, makeLiveStream } from '../test-streams';
import { ResponseSlicer } from './response-slicer';

const describeSlices = (slicer: ResponseSlicer) =>
  slicer.slices.map(({ info, range, mayCarryInit }) => {
    // The number behind @ is a position in the block, not in the file: 2:50+30@0 is bytes 50 to 79
    // of a fragment, at the front of a block.
    return `${info.type}:${info.offset}+${info.length}@${range.start}${info.endsSegment ? ' end' : ''}${mayCarryInit ? ' init' : ''}`;
  });

test.each([
  ['one block', [480], ['1:0+100@0 end', '2:0+80@100 end', '4:0+300@180 end init']],
  [
    // With these blocks, the init segment isn't in the same block as the media.
    'blocks that end anywhere',
    [150, 100, 230],
    ['1:0+100@0 end', '2:0+50@100', '2:50+30@0 end', '4:0+70@30', '4:70+230@0 end'],
  ],
])('cuts headers and media in %s', (_, lengths, expected) => {
  const slicer = new ResponseSlicer(makeFileStream(false).getHeaderRequests(300)[0].fragments);
  lengths.forEach((length, i) => {
    slicer.addBlock(new Uint8Array(length), i === lengths.length - 1);
  });
  expect(describeSlices(slicer)).toEqual(expected);
});

test('a segment of unknown length ends with the last block', () => {
  const slicer = new ResponseSlicer(makeLiveStream().buildSegmentRequest(7).fragments);
  slicer.addBlock(new Uint8Array(900), false);
  // Without a range, only this flag can end the segment.
  slicer.addBlock(new Uint8Array(50), true);
  expect(describeSlices(slicer)).toEqual(['3:0+900@0 init', '3:900+50@0 end init']);
  expect(slicer.takeSlices()).toHaveLength(2);
  expect([slicer.slices.length, slicer.lastDelivered?.offset]).toEqual([0, 900]);
});

test('what waits is cut again when the server chose another format', () => {
  const slicer = new ResponseSlicer(makeFileStream(false).getHeaderRequests(300)[0].fragments);
  // The three pieces of this block share one buffer. Replacing the fragments takes 100 + 80 + 20
  // off the consumed bytes and adds that buffer once, not three times.
  slicer.addBlock(new Uint8Array(200), false);
  const other = makeFileStream(false);
  slicer.replaceFragments(other.getHeaderRequests(300)[0].fragments);
  slicer.addBlock(new Uint8Array(280), true);
  expect(describeSlices(slicer)).toEqual(['1:0+100@0 end', '2:0+80@100 end', '4:0+20@180 init', '4:20+280@0 end']);
  expect(slicer.slices.every(({ info }) => info.stream === other)).toBe(true);
});
