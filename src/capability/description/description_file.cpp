/*
 * Loads the part of the XML description that one capability class needs and builds the file's
 * model from it. Run finds the class, indexes the shared shaders and surfaces, reads the hardware
 * words, and only then the pipelines, because those words decide which pipelines, stages and
 * values are read at all. Pipelines refer to shared elements by linkId; a shader is parsed on
 * first use and then reused. Finished lists move into the file's storage, and the model points
 * into them.
 */
#include "capability/description/description_file.h"

#include <pugixml.hpp>

#include <charconv>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <memory>

#include "capability/description/cap_feature_record.h"
#include "core/log/trace_logger.h"
#include "core/os/files.h"

namespace roz {
namespace {

using Element = pugi::xml_node;

constexpr char kFileName[] = "zorvacea.xml";

// The number that the text begins with; false when there is none.
bool Read(const Element& element, const char* name, const char* format, void* out) {
  // A missing attribute reads as empty text, so the result is false and `out` keeps its value.
  // Callers that ignore the result thus fall back to the defaults of the structs. The format must
  // match the type behind `out`.
  return std::sscanf(element.attribute(name).value(), format, out) == 1;
}
bool Read(const Element& element, const char* name, u32* out) {
  return Read(element, name, "%u", static_cast<void*>(out));
}
bool Read(const Element& element, const char* name, i32* out) {
  return Read(element, name, "%d", static_cast<void*>(out));
}
// Fractions have a point, whatever the application's locale.
bool Read(const Element& element, const char* name, f32* out) {
  const char* text = element.attribute(name).value();
  // from_chars accepts neither leading blanks nor a plus sign, so both are skipped first. A failed
  // conversion leaves `out` unchanged.
  text += std::strspn(text, " \t\r\n");
  if (*text == '+') ++text;
  return std::from_chars(text, text + std::strlen(text), *out).ec == std::errc();
}

bool ReadDocument(pugi::xml_document* document) {
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(OpenFile(kFileName, true, kOpenRead),
                                                             std::fclose);
  // The deleter isn't called for a null file, so a failed open needs no special care.
  if (file == nullptr || std::fseek(file.get(), 0, SEEK_END) != 0) return false;
  const long size = std::ftell(file.get());
  // Turns away an empty file as well as the -1 that ftell returns on failure, before the size is
  // used for an allocation.
  if (size <= 0 || std::fseek(file.get(), 0, SEEK_SET) != 0) return false;
  const std::unique_ptr<char[]> text(new (std::nothrow) char[size]);
  // load_buffer works on its own copy, so the text may be freed on return. A short read or
  // malformed XML gives false, just like a missing file.
  return text != nullptr && std::fread(text.get(), 1, size_t(size), file.get()) == size_t(size) &&
         document->load_buffer(text.get(), size_t(size));
}

CapModelRectangle ReadRectangle(const Element& element) {
  CapModelRectangle rectangle;
  Read(element, "srcWidth", &rectangle.srcWidth);
  Read(element, "srcHeight", &rectangle.srcHeight);
  Read(element, "srcSpecMethod", &rectangle.srcSpecMethod);
  Read(element, "dstWidth", &rectangle.dstWidth);
  Read(element, "dstHeight", &rectangle.dstHeight);
  Read(element, "destSpecMethod", &rectangle.destSpecMethod);
  return rectangle;
}

// One square with the area of all
CapModelRectangle SumRectangles(const Element& shader) {
  CapModelRectangle sum;
  f32 sourceArea = 0, area = 0;
  for (const Element& element : shader.children("Rectangle")) {
    // Holds each rectangle in turn, so the methods of the last one survive while the sizes are
    // replaced below.
    sum = ReadRectangle(element);
    sourceArea += sum.srcWidth * sum.srcHeight;
    area += sum.dstWidth * sum.dstHeight;
  }
  // Width times height gives the total area again: 8 x 2 and 3 x 3 add up to 25, which becomes 5 x
  // 5. Without rectangles the sizes are 0.
  sum.srcWidth = sum.srcHeight = f32(std::sqrt(f64(sourceArea)));
  sum.dstWidth = sum.dstHeight = f32(std::sqrt(f64(area)));
  return sum;
}

}  // namespace

// Reads only what the class can use: errors elsewhere don't matter.
class DescriptionFile::Reader {
 public:
  Reader(DescriptionFile& file, u32 classId) : file_(file), classId_(classId) {}

  Result Run();

 private:
  // The model refers to lists instead of owning them, so they move to the file's storage, which
  // outlives this reader.
  template <class Records>
  auto Keep(Records records) {
    return file_.storage_.Keep(std::move(records));
  }
  template <class T>
  std::span<const T> KeepOne(const T& record) {
    return file_.storage_.KeepOne(record);
  }

  bool CollectShared(const Element& root, const char* group, const char* name,
                     std::vector<Element>* out) const;
  static i32 FindShared(const std::vector<Element>&, const Element& reference);

  bool ReadHardware(const Element& classElement);
  bool ReadPipeline(const Element&, CapModelPipeline*);
  bool ReadStage(const Element&, CapModelCMFeature*);
  bool ReadValue(const Element&, CapModelFeatureValue*);
  const CapModelShader* GetShader(i32 index);
  bool ReadShader(const Element&, CapModelShader*);

  DescriptionFile& file_;
  const u32 classId_;
  // Filled by ReadHardware from the first record; the filters for pipelines, stages and values all
  // depend on it.
  CapFeatureBlock features_;  // of the class
  // Handles into the document that Run holds, so they are of use only while Run is active.
  std::vector<Element> shaderElements_, surfaceElements_;
  std::vector<const CapModelShader*> shaders_;  // those that were needed, by element
  std::span<const f32> surfaceSizes_;
};

Result DescriptionFile::Load(u32 classId) { return Reader(*this, classId).Run(); }

Result DescriptionFile::Reader::Run() {
  pugi::xml_document document;
  if (!ReadDocument(&document)) return kResultOutOfMemory;
  const Element root = document.document_element();
  // Takes the first class with this id; one whose id can't be read is passed over.
  const Element selected = root.find_child([this](const Element& element) {
    u32 id = 0;
    return std::strcmp(element.name(), "CapClass") == 0 && Read(element, "idValue", &id) &&
           id == classId_;
  });
  // An absent class and an incomplete shared list give the same result as an unreadable file.
  if (!selected || !CollectShared(root, "Shaders", "Shader", &shaderElements_) ||
      !CollectShared(root, "Surfaces", "Surface", &surfaceElements_)) {
    return kResultOutOfMemory;
  }
  // One empty place for each shader element, so an index from FindShared fits both lists.
  shaders_.resize(shaderElements_.size());
  std::vector<f32> sizes(surfaceElements_.size());
  // A size that can't be read stays 0 and doesn't stop the load.
  for (size_t i = 0; i < sizes.size(); ++i) Read(surfaceElements_[i], "size", &sizes[i]);
  // Kept before the pipelines are read, because their values store the addresses of these sizes.
  surfaceSizes_ = Keep(std::move(sizes));

  // Has to precede the pipelines: until then features_ holds zeros and the filters would judge by
  // those.
  if (!ReadHardware(selected)) return kResultFailed;
  std::vector<CapModelPipeline> pipelines;
  for (const Element& element : selected.children("Pipeline")) {
    bool isEnabled = true;
    for (const Element& stage : element.children("CMFeature")) {
      u32 id = 0;
      // One stage with an unreadable id, or a gated stage that the class lacks, drops the whole
      // pipeline. It is skipped before its contents are parsed, so mistakes inside it don't fail
      // the load.
      isEnabled = isEnabled && Read(stage, "idValue", &id) &&
                  (!IsGatedCmFeature(id) || IsCmFeatureEnabled(features_, id));
    }
    if (!isEnabled) continue;
    pipelines.emplace_back();
    // Once a pipeline is accepted, a mistake in it fails the whole load. The model then has its
    // hardware records but no new pipelines.
    if (!ReadPipeline(element, &pipelines.back())) return kResultFailed;
  }
  file_.model_.classId = classId_;
  file_.model_.pipelines = Keep(std::move(pipelines));
  return kResultOk;
}

bool DescriptionFile::Reader::CollectShared(const Element& root, const char* group,
                                            const char* name, std::vector<Element>* out) const {
  const auto elements = root.child(group).children(name);
  out->assign(elements.begin(), elements.end());
  // Asks for at least one element and a linkId on each, whether readable as a number or not.
  // FindShared deals with the numbers.
  const bool isComplete = !out->empty() && std::ranges::all_of(*out, [](const Element& element) {
    return bool(element.attribute("linkId"));
  });
  if (!isComplete) ROZ_LOG(kLogCapDescription);
  return isComplete;
}

// Its place in the list; -1 when there is none or an unreadable id stands before it.
i32 DescriptionFile::Reader::FindShared(const std::vector<Element>& elements,
                                        const Element& reference) {
  u32 wanted = 0, id = 0;
  if (Read(reference, "linkId", &wanted)) {
    // With ids 7, 9, 9 a reference to 9 gives 1, as the first match wins. The index also serves
    // the lists that run parallel to the elements.
    for (size_t i = 0; i < elements.size() && Read(elements[i], "linkId", &id); ++i) {
      if (id == wanted) return i32(i);
    }
  }
  ROZ_LOG(kLogCapDescription);
  return -1;
}

bool DescriptionFile::Reader::ReadHardware(const Element& classElement) {
  std::vector<CapModelHardware> records;
  bool isComplete = true;
  for (const Element& element : classElement.children("SupportedFeatures")) {
    CapModelHardware& hardware = records.emplace_back();
    for (const FeatureWord& word : GetFeatureWords()) {
      if (word.attribute == nullptr) continue;
      // Read stands first so that the remaining words are still read after one is missing; the
      // flag remembers the failure.
      isComplete = Read(element, word.attribute, &(hardware.*word.hardware)) && isComplete;
    }
  }
  // Later records are kept for the model but don't affect the filters. Without any record
  // features_ stays zero, and that isn't an error.
  if (!records.empty()) {
    for (const FeatureWord& word : GetFeatureWords()) {
      features_.*word.word = records[0].*word.hardware;
    }
  }
  file_.model_.hardware = Keep(std::move(records));
  return isComplete;
}

bool DescriptionFile::Reader::ReadPipeline(const Element& element, CapModelPipeline* out) {
  std::vector<CapModelCMFeature> stages;
  for (const Element& child : element.children("CMFeature")) {
    CapModelCMFeature stage;
    Read(child, "idValue", &stage.cmId);
    // A disabled stage is only left out; unlike a gated one in Run, it doesn't take the pipeline
    // with it.
    if (!IsCmFeatureEnabled(features_, stage.cmId)) continue;
    if (!ReadStage(child, &stage)) return false;
    stages.push_back(stage);
  }
  std::vector<CapModelDecode> decodes;
  for (const Element& child : element.children("Decode")) {
    CapModelDecode decode;
    if (!Read(child, "size", &decode.size)) return false;
    decodes.push_back(decode);
  }
  out->features = Keep(std::move(stages));
  out->decodes = Keep(std::move(decodes));
  // The id is required and can't be 0, which CapPipeline::Initialize rejects as well.
  return Read(element, "idValue", &out->pipelineId) && out->pipelineId != 0;
}

bool DescriptionFile::Reader::ReadStage(const Element& element, CapModelCMFeature* out) {
  std::vector<CapModelFeatureValue> values;
  for (const Element& child : element.children("FeatureValue")) {
    CapModelFeatureValue value;
    if (!Read(child, "idValue", &value.mask)) return false;
    // Relies on the caller having set cmId, since the meaning of a mask depends on the stage. A
    // disabled value is skipped before its references are resolved, so broken links in it don't
    // matter.
    if (!IsFeatureValueEnabled(value.mask, features_, out->cmId)) continue;
    if (!ReadValue(child, &value)) return false;
    values.push_back(value);
  }
  Read(element, "priority", &out->priority);
  // The list may be empty when the class enables none of the values; the stage is kept all the
  // same.
  out->values = Keep(std::move(values));
  return true;
}

bool DescriptionFile::Reader::ReadValue(const Element& element, CapModelFeatureValue* out) {
  std::vector<const CapModelShader*> shaders;
  for (const Element& child : element.children("Shader")) {
    const CapModelShader* const shader = GetShader(FindShared(shaderElements_, child));
    // An unresolved link fails the load instead of dropping the shader, which would make the value
    // look cheaper than it is.
    if (shader == nullptr) return false;
    shaders.push_back(shader);
  }
  std::vector<const f32*> surfaces;
  for (const Element& child : element.children("Surface")) {
    const i32 index = FindShared(surfaceElements_, child);
    if (index < 0) return false;
    // Stores an address, not the number, so values that link to one surface share its size.
    surfaces.push_back(&surfaceSizes_[size_t(index)]);
  }
  Read(element, "priority", &out->priority);
  out->shaders = Keep(std::move(shaders));
  out->surfaces = Keep(std::move(surfaces));
  return true;
}

const CapModelShader* DescriptionFile::Reader::GetShader(i32 index) {
  if (index < 0) return nullptr;
  // A reference to the cache slot, so that the assignment below is remembered. Values that link to
  // the same shader get the same pointer, and it is parsed once.
  const CapModelShader*& shader = shaders_[size_t(index)];
  CapModelShader read;
  if (shader == nullptr && ReadShader(shaderElements_[size_t(index)], &read)) {
    shader = &KeepOne(read)[0];
  }
  return shader;
}

bool DescriptionFile::Reader::ReadShader(const Element& element, CapModelShader* out) {
  Read(element, "ShaderId", &out->shaderId);
  std::vector<CapModelPlane> planes;
  for (const Element& child : element.children("Plane")) {
    CapModelPlane& plane = planes.emplace_back();
    Read(child, "count", &plane.count);
    Read(child, "pitch", &plane.pitch);
    Read(child, "width", &plane.width);
    Read(child, "height", &plane.height);
    Read(child, "bytesPerPixel", &plane.bytesPerPixel);
    Read(child, "sizeSpecMethod", &plane.sizeSpecMethod);
    Read(child, "typeValue", &plane.typeValue);
  }
  out->planes = Keep(std::move(planes));

  const Element metricsElement = element.child("ShaderMetrics");
  // Metrics and a shape are the parts a shader can't do without; MakeShaderRef in the pipeline
  // demands the same.
  if (!metricsElement) return false;
  CapModelShaderMetrics metrics;
  Read(metricsElement, "nAluOps", &metrics.nAluOps);
  Read(metricsElement, "nTexOps", &metrics.nTexOps);
  Read(metricsElement, "numVGprs", &metrics.numVGprs);
  Read(metricsElement, "nExportOps", &metrics.nExportOps);
  Read(metricsElement, "numFCs", &metrics.numFCs);
  out->metrics = KeepOne(metrics);

  const Element rectangle = element.child("Rectangle");
  const Element kernelElement = element.child("Kernel");
  // The first shape found wins, in this order. PCOMRectList serves only as a marker: the
  // rectangles summed are direct children of the shader, not of that element.
  if (element.child("PCOMRectList")) {
    out->rectangle = KeepOne(SumRectangles(element));
  } else if (rectangle) {
    out->rectangle = KeepOne(ReadRectangle(rectangle));
  } else if (kernelElement) {
    CapModelKernel kernel;
    Read(kernelElement, "xDim", &kernel.xDim);
    Read(kernelElement, "yDim", &kernel.yDim);
    Read(kernelElement, "zDim", &kernel.zDim);
    Read(kernelElement, "workGroupSizeX", &kernel.workGroupSizeX);
    Read(kernelElement, "workGroupSizeY", &kernel.workGroupSizeY);
    Read(kernelElement, "workGroupSizeZ", &kernel.workGroupSizeZ);
    out->kernel = KeepOne(kernel);
  } else {
    return false;
  }

  std::vector<CapModelEfficiency> factors;
  // Without an Efficiency element the loop runs over nothing. Factors of all classes are kept, and
  // MakeShaderRef later picks the entry for its own.
  for (const Element& child : element.child("Efficiency").children("Hardware")) {
    CapModelEfficiency& factor = factors.emplace_back();
    Read(child, "capClass", &factor.classId);
    Read(child, "alu", &factor.alu);
    Read(child, "memory", &factor.memory);
  }
  out->efficiency = Keep(std::move(factors));
  return true;
}

}  // namespace roz
